import { assigneeOf } from '../../../common/tasks/task-state.ts';
import type { Services } from '../../services.ts';
import { nameHere } from '../../visibility/member-names.ts';
import type { CallHub } from '../hub/call-hub.ts';
import { hasOwner } from '../hub/call-people.ts';
import type { LiveCall } from '../hub/live-call.ts';
import { screenQuestionText } from '../words/talker/talker-notes.ts';
import { mayTellWork, turnsAtWork } from '../words/work-lines.ts';

/**
 * Whoever is in a call looks at no screen: the voice tells them when a step of an agent waits there for their yes. Gives the
 * function that ends it.
 */
export function tellOfQuestions(services: Services, hub: CallHub): () => void {
  const told = new WeakMap<LiveCall, Map<string, string>>();

  /** The to-do that asks the owner for the agent. */
  function questionOf(agentId: string) {
    const person = services.pcs.person();
    const asked = turnsAtWork(services).flatMap((turn) => (turn.agentId === agentId && turn.waitsOn) || []);
    return asked.flatMap((id) => services.tasks.repo.get(id) ?? []).find((todo) => assigneeOf(todo) === person);
  }

  function look(call: LiveCall): void {
    if (!hasOwner(call, services.pcs.person())) return;
    const known = told.get(call) ?? new Map<string, string>();
    told.set(call, known);
    for (const { agentId } of call.withRole('in')) {
      const todo = questionOf(agentId);
      if (todo?.id === known.get(agentId)) continue;
      call.speakingOrder.settled(agentId);
      known.delete(agentId);
      if (!todo) continue;
      known.set(agentId, todo.id);
      const question = mayTellWork(services, call.state.conversationId)(agentId) ? todo.title : '';
      const text = screenQuestionText(nameHere(services), services.secrets.redact(question));
      call.speakingOrder.say(agentId, text, agentId);
    }
  }

  hub.listen({ opened: look });
  return services.bus.on('agent.activity', () => {
    for (const call of hub.all()) look(call);
  });
}
