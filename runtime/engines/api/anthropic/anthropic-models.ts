import type { Effort } from '../../../../common/models/effort-levels.ts';
import { clampTemperature } from '../clamp-temperature.ts';

const allEfforts = /^claude-(?:(?:opus|sonnet|haiku|fable|mythos)-[5-9]|opus-4-[7-9])/;
const withoutXhigh = /^claude-(?:opus|sonnet)-4-6/;
/** The minor version has at most two digits: a longer number is the model's date. */
const familyVersion = /^claude-(?:opus|sonnet|haiku)-(\d+)(?:-(\d{1,2})(?!\d))?/;

export function anthropicThinking(model: string): { adaptive: boolean; efforts: Effort[] } {
  if (allEfforts.test(model)) return { adaptive: true, efforts: ['low', 'medium', 'high', 'xhigh', 'max'] };
  if (withoutXhigh.test(model)) return { adaptive: true, efforts: ['low', 'medium', 'high', 'max'] };
  return { adaptive: false, efforts: ['none'] };
}

/** Only the older models that do not think by themselves take one. Other servers' names for them count too. */
export function anthropicTemperature(model: string, temperature: number | undefined): number | undefined {
  const name = model
    .toLowerCase()
    .replace(/^.*[/.](?=claude-)/, '')
    .replaceAll('.', '-');
  return isOlder(name) && !anthropicThinking(name).adaptive ? clampTemperature(temperature, 1) : undefined;
}

function isOlder(name: string): boolean {
  const [, major, minor = 0] = familyVersion.exec(name) ?? [];
  return /^claude-[0-3]-/.test(name) || Number(major) < 4 || (Number(major) === 4 && Number(minor) <= 6);
}
