import { chosenLevels, lineLevels } from '../../../../../common/chats/line-levels.ts';
import { agentMembers } from '../../../data/chats/chat-members.ts';
import type { Chat } from '../../../data/chats/chat-store.ts';
import { feedbackAvailable } from '../../../feedback/feedback-receiver.ts';
import { isAllowed } from '../../../foundation/link/session.ts';

const slashCommands = [
  { name: 'task', hint: 'Create a task', needs: 'tasks.addLine' },
  { name: 'model', hint: 'Choose model', needs: 'chats.update' },
  ...chosenLevels.map((name) => ({ name, hint: lineLevels[name].chosen.hint, needs: 'messages.send' }) as const),
  { name: 'todo', hint: 'Add to your tasks', needs: 'tasks.addLine' },
  // The page itself sends it, for whoever writes.
  { name: 'feedback', hint: 'Report a bug or idea', needs: 'session.info' },
] as const;

export interface SlashCommand {
  name: (typeof slashCommands)[number]['name'];
  arg: string;
}

export function availableCommands(chat: Chat) {
  const closed = [!feedbackAvailable() && 'feedback', agentMembers(chat).length === 0 && 'model'];
  return slashCommands.filter(({ name, needs }) => isAllowed(needs) && !closed.includes(name));
}

/** Nothing for a text that only looks like a command: that is sent as a line. */
export function parseSlash(text: string, chat: Chat): SlashCommand | undefined {
  const [, typed, arg = ''] = /^\/([a-z]+)(?:\s+(.*))?$/s.exec(text.trim()) ?? [];
  const command = availableCommands(chat).find(({ name }) => name === typed);
  return command && { name: command.name, arg };
}
