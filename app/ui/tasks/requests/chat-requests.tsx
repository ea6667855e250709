import { askContext, askQuestion } from '../../../../common/tasks/cards/card-texts.ts';
import { requestsIn } from '../../data/tasks/waiting-requests.ts';
import { AskCard } from '../page/cards/ask-card.tsx';
import { RequestWidget } from './request-widget.tsx';

/** Below the lines of a chat whose agent waits for a permission. */
export function ChatRequests({ chatId }: { chatId: string }) {
  return requestsIn(chatId).map((task) => (
    <AskCard
      key={task.id}
      from={[task.createdBy]}
      question={askQuestion(task)}
      context={askContext(task)}
      since={task.createdAt}
      openId={task.id}
    >
      <RequestWidget task={task} />
    </AskCard>
  ));
}
