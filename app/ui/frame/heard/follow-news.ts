import { effect } from '@preact/signals';
import { route } from '../../foundation/routes/router.ts';
import { liveConversation, voiceConversations } from '../../voice/talk/talk-state.ts';
import { newLines, newWork } from './chat-news.ts';
import { sayToReader } from './heard-line.ts';
import { newQuestions } from './new-questions.ts';
import { windowTitle } from './window-title.ts';

/**
 * What a screen reader says by itself: where the person is, and what is new there. The lines of a chat are silent
 * themselves, as they change with every piece of an answer.
 */
export function followNews(): void {
  effect(() => void (document.title = windowTitle(route.value)));
  for (const news of [newWork, newLines, newQuestions])
    effect(() => {
      const texts = news();
      if (!isInCall()) for (const text of texts) sayToReader(text);
    });
}

/** There a voice says it. */
function isInCall(): boolean {
  return liveConversation.peek() !== undefined || voiceConversations.peek().length > 0;
}
