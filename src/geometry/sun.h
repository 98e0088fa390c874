#pragma once
// Where the sun stands and how bright it is, for the scenario's light and for exported environments.

struct Network;
struct ScenarioEnvironment;

// `hour` is the local clock, 0..24, without daylight saving; the time zone follows from the longitude. Degrees: the azimuth
// clockwise from north, the elevation above the horizon. Returns the azimuth.
double solarPosition(double lat, double lon, int year, int month, int day, double hour, double& azimuth, double& elevation);

// Lux on level ground. `cloud` is the covered part of the sky in eighths.
double daylightLux(double elevation, int cloud);

struct SunPlace {
    double azimuth = 0, elevation = 0;  // degrees, clockwise from north and above the horizon
    int zone = 0;                       // h that the map's clock is ahead of UTC, in summer too
};
SunPlace scenarioSun(const Network& map, const ScenarioEnvironment& weather);
