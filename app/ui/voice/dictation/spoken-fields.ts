import { strand } from '../../foundation/storage/stranded.ts';
import type { WordsWanted } from './enter-words.ts';
import type { SpokenField } from './spoken-field.ts';

type Load = () => Promise<SpokenField>;

/** By key: where words go that outlived their page. */
const fields: Record<SpokenField['key'], Load> & Record<string, Load> = {
  async feedback() {
    const [{ feedbackSpeech }, { startReportOutbox }] = await Promise.all([
      import('../../feedback/talk/feedback-speech.ts'),
      import('../../feedback/sending/start-report-outbox.ts'),
    ]);
    // The form's earlier text comes first.
    await startReportOutbox();
    return feedbackSpeech;
  },
  'tasks:main': async () => (await import('../../tasks/page/input/task-line.ts')).taskLines.main.speech,
  'tasks:pane': async () => (await import('../../tasks/page/input/task-line.ts')).taskLines.pane.speech,
};

/** Words whose place is gone wait for the person with other unsent texts. */
export async function wordsPlace(key = ''): Promise<WordsWanted> {
  return (await fields[key]?.()) ?? { onWords: (words) => strand({ text: words }) };
}
