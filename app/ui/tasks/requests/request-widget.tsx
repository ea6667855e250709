import { optionsOfRequest, type RequestOption, requestText } from '../../../../common/records/security-request.ts';
import type { Task } from '../../../../common/records/task.ts';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { Verbatim } from '../../controls/verbatim.tsx';
import { mayAnswer, sendAnswer } from '../../conversation/blocks/asks/answers.ts';
import { RequestAnswers } from './request-answers.tsx';

interface RequestWidgetProps {
  task: Task;
  onAnswered?(receipt: string): void;
}

/** The whole of what an agent's step hands over, and the answers. The question stands above. */
export function RequestWidget({ task, onAnswered }: RequestWidgetProps) {
  const [busy, run] = useBusyAction();
  const asked = requestText(task);
  const target = { kind: 'task', taskId: task.id } as const;

  async function send({ value, label }: RequestOption): Promise<void> {
    await sendAnswer(target, { choice: value });
    onAnswered?.(label);
  }

  return (
    <>
      {asked && <Verbatim text={asked} label="What is asked for" />}
      <RequestAnswers
        options={optionsOfRequest(task)}
        busy={busy || !mayAnswer(target)}
        send={(option) => run(() => send(option), "Couldn't send the answer")}
      />
    </>
  );
}
