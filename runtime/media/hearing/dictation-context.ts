import { attempt } from '../../../common/attempt.ts';
import { vocabularyPrompt } from '../../../common/dictation/vocabulary-prompt.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';

const maxVocabularyChars = 800;
/** More than a prompt shows, so that what is taken out leaves enough. */
const readChars = 4000;
const mailAddress = /[^\s@]{1,64}@[^\s@]{1,255}\.\p{L}{2,}/gu;

/** What helps a listening model to recognise names and topics. */
export interface DictationContext {
  before?: string;
  lastReply?: string;
  vocabulary?: string;
  /** The model may write down several readings of a word. */
  alternatives?: boolean;
}

export function dictationContext(services: Services, chatId?: string, before = ''): DictationContext {
  const { chats, secrets } = services;
  const cleaned = (text = '') =>
    firstChars(secrets.redact(text), readChars)
      .replace(mailAddress, '')
      .replace(/[ \t]{2,}/g, ' ')
      .trim();
  return {
    before: attempt(() => cleaned(before)),
    lastReply: attempt(() => chatId && cleaned(chats.messageStore.lastAgentText(chatId))),
    vocabulary: vocabularyOf(services),
  };
}

export function vocabularyOf(services: Services): string | undefined {
  return attempt(() => {
    const vocabulary = services.settings.get().voice.vocabulary.map((term) => services.secrets.redact(term));
    return vocabularyPrompt(vocabulary, maxVocabularyChars);
  });
}
