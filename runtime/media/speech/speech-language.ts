import { languageCode, languageHint } from '../../../common/dictation/language-hint.ts';
import type { LocalSpeechModel } from '../../../common/models/local-speech-models.ts';

/** English in a profile on a PC of another language is most often a default that nobody chose. */
export function speechLanguageOf(profileLanguage: string | undefined, locale: string | undefined): string {
  return languageHint(profileLanguage, locale) ?? languageCode(locale) ?? 'en';
}

/** The language in which a model works. */
export function pickSpeechLanguage(
  { purpose, languages }: LocalSpeechModel,
  hints: (string | undefined)[],
  locale: string | undefined,
): string {
  const hinted = hints.flatMap((hint) => languageCode(hint) ?? []);
  const system = languageCode(locale) ?? '';
  const wanted = purpose === 'stt' && hinted[0] === 'en' ? [system, ...hinted] : [...hinted, system];
  return wanted.find((code) => languages.includes(code)) ?? languages[0] ?? 'en';
}
