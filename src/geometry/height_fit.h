#pragma once
// Heights that satisfy many wishes at once, each as far as its weight against the others goes.

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <vector>

class HeightFit {
public:
    struct Term {
        uint32_t point;
        double factor;
    };

    // Starts from these heights: the nearer they are, the sooner it is done.
    explicit HeightFit(std::vector<double> heights) : heights_(std::move(heights)), fixed_(heights_.size(), false) {}

    void fix(uint32_t point) { fixed_[point] = true; }
    // The sum of the terms should be so many metres...
    void wish(std::initializer_list<Term> terms, double wanted, double weight);
    void wishAtLeast(std::initializer_list<Term> terms, double wanted, double weight);  // ...or more

    std::vector<double> solve();

private:
    struct Wish {
        size_t end;  // of its terms
        double wanted, weight;
        bool orMore;
        bool active;  // of those for more only the unsatisfied ones
    };

    template <class Visit>
    void eachActive(const Visit& visit) const;
    double sum(size_t from, size_t to, const std::vector<double>& of) const;
    bool activate();
    void descend();

    std::vector<double> heights_;
    std::vector<bool> fixed_;
    std::vector<Term> terms_;
    std::vector<Wish> wishes_;
};
