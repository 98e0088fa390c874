#include "geometry/height_fit.h"

#include <cmath>

void HeightFit::wish(std::initializer_list<Term> terms, double wanted, double weight) {
    terms_.insert(terms_.end(), terms);
    wishes_.push_back({terms_.size(), wanted, weight, false, true});
}

void HeightFit::wishAtLeast(std::initializer_list<Term> terms, double wanted, double weight) {
    terms_.insert(terms_.end(), terms);
    wishes_.push_back({terms_.size(), wanted, weight, true, false});
}

template <class Visit>
void HeightFit::eachActive(const Visit& visit) const {
    size_t from = 0;
    for (const Wish& wish : wishes_) {
        if (wish.active) visit(wish, from);
        from = wish.end;
    }
}

double HeightFit::sum(size_t from, size_t to, const std::vector<double>& of) const {
    double sum = 0;
    for (size_t i = from; i < to; ++i) sum += terms_[i].factor * of[terms_[i].point];
    return sum;
}

// Returns whether other wishes are unsatisfied than before.
bool HeightFit::activate() {
    constexpr double kTolerance = 0.001;  // m
    bool changed = false;
    size_t from = 0;
    for (Wish& wish : wishes_) {
        if (wish.orMore) {
            const double missing = wish.wanted - sum(from, wish.end, heights_);
            if (wish.active ? missing < -kTolerance : missing > kTolerance) {
                wish.active = !wish.active;
                changed = true;
            }
        }
        from = wish.end;
    }
    return changed;
}

std::vector<double> HeightFit::solve() {
    constexpr int kMostRounds = 12;
    activate();
    for (int i = 0; i < kMostRounds; ++i) {
        descend();
        if (!activate()) break;
    }
    return std::move(heights_);
}

// Conjugate gradients on the normal equations.
void HeightFit::descend() {
    constexpr int kMostSteps = 2000;
    constexpr double kExact = 0.0001;  // m that a point would still move
    const size_t count = heights_.size();
    std::vector<double> stiffness(count, 0), pull(count, 0), way(count, 0), answer(count), moved(count, 0);
    eachActive([&](const Wish& wish, size_t from) {
        const double missing = wish.weight * (wish.wanted - sum(from, wish.end, heights_));
        for (size_t i = from; i < wish.end; ++i) {
            const Term& term = terms_[i];
            pull[term.point] += term.factor * missing;
            stiffness[term.point] += wish.weight * term.factor * term.factor;
        }
    });
    double before = 0;
    for (int step = 0; step < kMostSteps; ++step) {
        double now = 0, farthest = 0;
        for (size_t i = 0; i < count; ++i) {
            if (fixed_[i] || stiffness[i] == 0) continue;
            const double wanted = pull[i] / stiffness[i];
            now += pull[i] * wanted;
            farthest = std::max(farthest, std::abs(wanted));
        }
        if (farthest < kExact) break;
        const double keep = step > 0 ? now / before : 0;
        before = now;
        for (size_t i = 0; i < count; ++i) way[i] = fixed_[i] || stiffness[i] == 0 ? 0 : pull[i] / stiffness[i] + keep * way[i];

        answer.assign(count, 0);
        double resistance = 0;
        eachActive([&](const Wish& wish, size_t from) {
            const double along = sum(from, wish.end, way), weighted = wish.weight * along;
            resistance += weighted * along;
            for (size_t i = from; i < wish.end; ++i) answer[terms_[i].point] += terms_[i].factor * weighted;
        });
        if (!(resistance > 0)) break;
        const double far = now / resistance;
        for (size_t i = 0; i < count; ++i) {
            heights_[i] += far * way[i];
            pull[i] -= far * answer[i];
        }
    }
}
