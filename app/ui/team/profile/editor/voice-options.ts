import type { VoiceChoice } from '../../../../../common/models/realtime-voices.ts';
import { voiceById } from '../../../../../common/models/realtime-voices.ts';

const toneWords = { low: 'deep voice', high: 'high voice' };
const providerNames = { openai: 'OpenAI', google: 'Google' };

export function spansProviders(voices: readonly VoiceChoice[]): boolean {
  return new Set(voices.map(({ provider }) => provider)).size > 1;
}

/** A current voice that is not offered stands first. */
export function voiceOptions(offered: readonly VoiceChoice[], current: string) {
  const known = voiceById(current);
  const labelOf = ({ label, tone }: VoiceChoice) => `${label} · ${toneWords[tone]}`;
  const options = offered.map((voice) => ({
    value: voice === known ? current : voice.id,
    label: labelOf(voice),
    hint: spansProviders(offered) ? providerNames[voice.provider] : undefined,
  }));
  if (!current || options.some(({ value }) => value === current)) return options;
  return [{ value: current, label: known ? labelOf(known) : current }, ...options];
}
