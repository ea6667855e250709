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

/** The most that a model may write; more than that is refused. */
export function anthropicMaxTokens(model: string): number {
  if (/^claude-3-[5-6]/.test(model)) return 8192;
  if (/^claude-(?:[12]|instant|3-(?:opus|sonnet|haiku))/.test(model)) return 4096;
  return /^claude-opus-4-(?:[01](?!\d)|\d{8})/.test(model) ? 32_000 : 64_000;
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
