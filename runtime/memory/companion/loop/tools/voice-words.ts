import { mergeVocabulary } from '../../../../../common/dictation/merge-vocabulary.ts';
import type { CompanionTool } from '../loop-context.ts';
import { textsOf } from '../loop-context.ts';

export const loopVoiceWords: CompanionTool = {
  name: 'voice.words',
  args: '{words: [names or terms]}',
  line: "Adds the person's names and terms (people, products, companies), spelled as written, to the words that speech recognition is given.",
  run(args, { services: { settings, secrets } }) {
    if (settings.held().includes('voice'))
      return "Not written: settings.json's voice section holds an edit that is not applied (its notice says why); a write now would replace it.";
    const words = textsOf(args.words).filter((word) => secrets.redact(word) === word);
    const known = settings.get().voice.vocabulary;
    const vocabulary = mergeVocabulary(known, words);
    const learned = mergeVocabulary([], words);
    if (learned.length === 0) return 'voice.words needs names or terms of up to 80 characters.';
    if (vocabulary.join('\n') !== known.join('\n')) settings.update({ voice: { vocabulary } });
    return `learned: ${learned.join(', ')}`;
  },
};
