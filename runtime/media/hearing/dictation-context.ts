import { attempt } from '../../../common/attempt.ts';
import { accountWords, stripAccountWords, vocabularyPrompt } from '../../../common/dictation/account-words.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import type { Services } from '../../services.ts';

const maxVocabularyChars = 800;
/** More than a prompt shows, so that what is taken out leaves enough. */
const readChars = 4000;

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
  const terms = accountTerms(services);
  const cleaned = (text = '') => stripAccountWords(firstChars(secrets.redact(text), readChars), terms);
  return {
    before: attempt(() => cleaned(before)),
    lastReply: attempt(() => chatId && cleaned(chats.messageStore.lastAgentText(chatId))),
    vocabulary: vocabularyOf(services),
  };
}

export function vocabularyOf(services: Services): string | undefined {
  return attempt(() => {
    const vocabulary = services.settings.get().voice.vocabulary.map((term) => services.secrets.redact(term));
    return vocabularyPrompt(vocabulary, maxVocabularyChars, accountTerms(services));
  });
}

export function accountTerms({ accounts }: Services): string[] {
  return attempt(() => accountWords(accounts.list())) ?? [];
}
