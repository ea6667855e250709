export function clampTemperature(temperature: number | undefined, max: number): number | undefined {
  return temperature !== undefined && Number.isFinite(temperature)
    ? Math.min(max, Math.max(0, temperature))
    : undefined;
}
