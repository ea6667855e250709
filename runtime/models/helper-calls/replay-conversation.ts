import { dropUndefined } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { StructuredRunner } from './structured-runner.ts';
import type { ConversationOpener } from './text-conversation.ts';
import { answeredText, historyHeading } from './text-conversation.ts';

/** A conversation over single calls: each line carries all that came before it. */
export function replayConversation(runner: StructuredRunner): ConversationOpener {
  return ({ purpose, system, schema, effort }) => {
    const exchanges: string[] = [];
    let closed = false;
    return {
      open() {},
      async say({ input, signal, deadlineMs }) {
        if (closed) throw new OstrelError('unavailable', 'This conversation is closed.');
        const earlier = exchanges.length > 0 ? `${historyHeading}\n${exchanges.join('\n\n')}\n\n` : '';
        const answer = await runner({ purpose, system, schema, effort, signal, deadlineMs, prompt: earlier + input });
        exchanges.push(`${input}\nI answered: ${answeredText(answer)}`);
        const { text, by, structured, usage } = answer;
        return dropUndefined({ text, by, kept: false, structured, usage });
      },
      close() {
        closed = true;
      },
    };
  };
}
