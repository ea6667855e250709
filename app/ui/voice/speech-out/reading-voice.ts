import { signal } from '@preact/signals';
import { settingPatterns } from '../../../../common/settings/patterns.ts';
import { settingsValue } from '../../data/settings.ts';
import { readLocal, writeLocal } from '../../foundation/storage/local-store.ts';

const key = 'tamsel.readingVoice';

/** The system voice that this device reads with; empty for the usual one. */
export const readingVoice = signal(readLocal(key) ?? '');

export function setReadingVoice(name: string): void {
  readingVoice.value = name;
  writeLocal(key, name || undefined);
}

/** The voice in force: the name of a system voice, a speaker's number of the PC's voice, or none. */
export function replyVoice(): string | undefined {
  const speaker = settingsValue.value?.voice?.ttsVoice ?? '';
  return readingVoice.value || (settingPatterns.speaker.test(speaker) ? speaker : undefined);
}

export function isSystemVoice(voice: string | undefined): voice is string {
  return Boolean(voice) && !settingPatterns.speaker.test(voice ?? '');
}
