import { askHint, hasSecretField } from '../../../common/blocks/ask-rules.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { humanId } from '../../../common/ids.ts';
import { type JsonObject, trimmed } from '../../../common/json.ts';
import { approveDetails, askWidgetFromTool } from '../../../common/tasks/asks/tool-widget.ts';
import { rootTaskId } from '../../../common/tasks/task-state.ts';
import { joined } from '../../../common/text/wording.ts';
import { contextChatId } from '../../tools/chat-context.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { colleaguesBehind } from '../../visibility/colleague-turn.ts';
import { colleagueWhoGave, lastPersonAuthor } from '../asks/asked-person.ts';
import { mayGive } from '../work/giving/give-rights.ts';
import { currentTask } from './find-task.ts';

export const askField = is
  .object()
  .schema({ properties: { type: { type: 'string' } }, required: ['type'] })
  .maybe()
  .about(
    "How the person answers: an ask block (record, upload, choice, form, confirm, checklist, review or app) with its fields. It stands as my line in the task's room, notes above it; the answer comes back as their line there.",
  );

/** The widget of a new ask, and the notes that stand above it. */
export function readAsk(ask: JsonObject, title: string, givenNotes: string): { widget: JsonObject; notes: string } {
  const read = askWidgetFromTool(ask);
  if (typeof read === 'string') throwBadRequest(read);
  const widget = withText(read, title);
  const notes = joined('\n\n', [givenNotes, approveDetails(ask)]);
  const hint = askHint(widget, notes);
  return hint ? throwBadRequest(`${hint} The title holds the question, notes the rest.`) : { widget, notes };
}

function withText(widget: JsonObject, title: string): JsonObject {
  const fill = (key: string) => (trimmed(widget[key]) ? widget : { ...widget, [key]: title });
  if (widget.type === 'choice' || widget.type === 'review') return fill('question');
  if (widget.type === 'confirm') return fill('instructions');
  return trimmed(widget.instructions) === title ? widget : fill('title');
}

/** An ask goes to whoever of the people wrote last, but for one about another's matter; in a task, else to whoever gave that. */
export function askedPerson(context: ToolContext, widget: JsonObject): string {
  const { services, agent, runId } = context;
  if (hasSecretField(widget)) return humanId;
  const inChat = contextChatId(context);
  const task = inChat ? undefined : currentTask(context);
  const chatId = inChat ?? (task && rootTaskId(task));
  const spoke = chatId && lastPersonAuthor(services, chatId, Number.MAX_SAFE_INTEGER);
  // The owner's own last word in a colleague's task makes what is asked there theirs.
  const people = [humanId, ...colleaguesBehind(services, runId)];
  const asked = [spoke, colleagueWhoGave(services, task)].find((id) => id && people.includes(id));
  return asked && mayGive(services, agent.id, { kind: 'human', id: asked }) ? asked : humanId;
}
