import { clamp } from '../../../common/clamp.ts';

export function clampTemperature(temperature: number | undefined, max: number): number | undefined {
  return temperature !== undefined && Number.isFinite(temperature) ? clamp(temperature, 0, max) : undefined;
}
