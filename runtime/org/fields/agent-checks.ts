import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { isGiven } from '../../../common/json.ts';
import { instructionsMax } from '../../../common/org/instruction-sections.ts';
import type { AgentVoice } from '../../../common/records/agent.ts';
import { isModeKey } from '../../../common/records/mode.ts';
import { maxAgentRole } from '../../../common/written-limits.ts';
import { checkBoundedText, checkSettingsObject, rejectField } from './field-checks.ts';

const maxSkills = 100;
const maxHomes = 32;

export function checkRole(value: unknown): string {
  return checkBoundedText(value ?? '', 'role', maxAgentRole).trim();
}

export function checkInstructions(value: unknown): string {
  return checkBoundedText(value ?? '', 'instructions', instructionsMax);
}

export function checkModeKey(value: unknown): string {
  return isModeKey(value) ? value : rejectField('Choose a valid mode.', 'mode');
}

export function checkSkills(value: unknown): string[] {
  const isSkillName = (name: unknown) => typeof name === 'string' && /^[A-Za-z0-9][\w.-]{0,79}$/.test(name);
  if (Array.isArray(value) && value.length <= maxSkills && value.every(isSkillName)) return [...new Set(value)];
  return rejectField('Choose valid skill names.', 'skills');
}

function checkVoiceName(value: unknown): string {
  const name = typeof value === 'string' ? value.trim() : '';
  if (/^[A-Za-z0-9][\w. -]{0,39}$/.test(name)) return name;
  return rejectField('Enter a voice name like "nova" (letters, digits, dots, dashes; up to 40).', 'voice');
}

/** A voice with neither name nor speed is none. */
export function checkVoice(value: unknown): AgentVoice | undefined {
  const { name, speed, ...others } = checkSettingsObject(value, 'voice');
  if (Object.keys(others).length > 0) throw new OstrelError('bad_request', 'Voice accepts only name and speed.');
  const voice = dropUndefined({
    name: (name ?? '') === '' ? undefined : checkVoiceName(name),
    speed: speed === undefined ? undefined : checkVoiceSpeed(speed),
  } satisfies Record<keyof AgentVoice, unknown>);
  return Object.keys(voice).length > 0 ? voice : undefined;
}

function checkVoiceSpeed(speed: unknown): number {
  if (typeof speed === 'number' && speed >= 0.25 && speed <= 4) return speed;
  throw new OstrelError('bad_request', 'Voice speed must be between 0.25 and 4.');
}

export function checkHomes(value: unknown): string[] | undefined {
  if (!isGiven(value)) return undefined;
  if (!Array.isArray(value)) throw new OstrelError('bad_request', 'homes is a list of PCs.');
  if (value.length > maxHomes) throw new OstrelError('bad_request', `homes takes at most ${maxHomes} PCs.`);
  const homes = value.map((home) => checkBoundedText(home, 'home PC', 80)).filter(Boolean);
  return homes.length > 0 ? [...new Set(homes)] : undefined;
}
