import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { asObject, type JsonObject, tryParseJson } from '../../../common/json.ts';

/** The app keeps secrets itself. What the browser offers to save, it stores readable and fills into other questions. */
const savesNoPasswords = { credentials_enable_service: false, profile: { password_manager_enabled: false } };
/** In the app's own pages it would keep what is typed into any field, without asking. */
const savesNoFields = { autofill: { profile_enabled: false, credit_card_enabled: false } };

/** Before the browser starts. What an earlier version of the app let it save is deleted. */
export function saveNoSecrets(profile: string, showsWebsites: boolean): void {
  const wanted = showsWebsites ? savesNoPasswords : { ...savesNoPasswords, ...savesNoFields };
  const files = ['Login Data', 'Login Data For Account', ...(showsWebsites ? [] : ['Web Data'])];
  changeSettings(profile, (before) => {
    const after = merged(before, wanted);
    if (JSON.stringify(after) === JSON.stringify(before)) return before;
    for (const file of files.flatMap((name) => [name, `${name}-journal`]))
      rmSync(join(profile, 'Default', file), { force: true });
    return after;
  });
}

/** The browser keeps its settings in the same file, so it must not run. */
export function changeSettings(profile: string, change: (before: JsonObject) => JsonObject): void {
  const folder = join(profile, 'Default');
  const file = join(folder, 'Preferences');
  const before = asObject(tryParseJson(attempt(() => readFileSync(file, 'utf8')) ?? ''));
  const after = change(before);
  if (after === before) return;
  mkdirSync(folder, { recursive: true });
  writeFileSync(file, JSON.stringify(after));
}

export function merged(before: JsonObject, more: JsonObject): JsonObject {
  const changes = Object.entries(more).map(([key, value]) => {
    const isGroup = typeof value === 'object' && value !== null;
    return [key, isGroup ? merged(asObject(before[key]), value as JsonObject) : value];
  });
  return { ...before, ...Object.fromEntries(changes) };
}
