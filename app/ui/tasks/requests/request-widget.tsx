import {
  optionsOfRequest,
  type RequestOption,
  requestPictures,
  requestText,
} from '../../../../common/records/security-request.ts';
import type { Task } from '../../../../common/records/task.ts';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { mayAnswer, sendAnswer } from '../../conversation/blocks/asks/answers.ts';
import { RequestAnswers } from './request-answers.tsx';

interface RequestWidgetProps {
  task: Task;
  onAnswered?(receipt: string): void;
}

/** The whole of what an agent's step hands over, and the answers. The question stands above. */
export function RequestWidget({ task, onAnswered }: RequestWidgetProps) {
  const [busy, run] = useBusyAction();
  const target = { kind: 'task', taskId: task.id } as const;

  async function send({ value, label }: RequestOption): Promise<void> {
    await sendAnswer(target, { choice: value });
    onAnswered?.(label);
  }

  return (
    <RequestAnswers
      text={requestText(task)}
      pictures={requestPictures(task)}
      options={optionsOfRequest(task)}
      busy={busy || !mayAnswer(target)}
      send={(option) => run(() => send(option), "Couldn't send the answer")}
    />
  );
}
