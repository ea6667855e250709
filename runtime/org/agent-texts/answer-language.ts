import { attempt } from '../../../common/attempt.ts';
import { languageName } from '../../../common/text/language-name.ts';
import type { Services } from '../../services.ts';

/**
 * In which language an agent answers, in the words of each text that says it. `language.md` has it from `promptValues`, voices from
 * `voiceFacts`.
 */
export function answerLanguage({ settings }: Pick<Services, 'settings'>) {
  const code = attempt(() => settings.get().profile.language.trim()) ?? '';
  const usual = languageName(code);
  const ofWhoeverAsks = (how: string) => `the language ${how}`;
  return {
    /** Where nobody has asked yet. */
    usual,
    inWriting: ofWhoeverAsks('they wrote to me in'),
    inLiveVoice: ofWhoeverAsks('the person speaks') + (code && ` (their profile language is ${usual})`),
    inFreeVoice: code && `The person's profile language is ${usual}, and I speak ${ofWhoeverAsks('they speak')}.`,
    withOutsiders: ofWhoeverAsks('the other side speaks'),
  };
}
