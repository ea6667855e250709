import { ownPageMark } from '../../../../common/desktop/own-page.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { chatsById, currentChatId } from '../../data/chats/chat-store.ts';
import { chatTitle } from '../../data/chats/chat-title.ts';
import { authorName } from '../../data/organisation.ts';
import { taskRecords } from '../../data/tasks/task-store.ts';
import type { Route } from '../../foundation/routes/route.ts';
import { areaOf, areaTitles } from '../views/areas.ts';

/** Some systems cut a long title, and the mark stands at its end. */
const maxName = 80;

export function windowTitle(route: Route): string {
  return `${cutText(nameOf(route), maxName)} – Tamsel${ownPageMark}`;
}

function nameOf(route: Route): string {
  const task = route.view === 'tasks' && taskRecords.get(route.task ?? '')?.title;
  const chat = chatsById.get(currentChatId.value ?? '');
  const member = route.view === 'team' && (route.agentId ?? route.personId);
  return task || (chat && chatTitle(chat)) || (member && authorName(member)) || areaTitles[areaOf(route)];
}
