// What the owner themselves has ordered: what their own words name, nobody else has talked the agent into.
import { isHumanId } from '../../../common/ids.ts';
import { registrableDomain } from '../../net/sites.ts';
import type { Services } from '../../services.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { Addressee } from '../../tools/tool-effect.ts';
import { isByOwner } from '../../turns/input/answered-line.ts';
import { behindTask } from '../../visibility/behind-task.ts';
import { namedPeople } from './named-people.ts';

const linesLookedAt = 50;

/** Their lines in the chat, and the to-dos of theirs that the turn works on. */
export function ownersWords({
  services,
  conversationId,
  taskId,
  split,
}: Pick<ToolContext, 'conversationId' | 'taskId' | 'split'> & {
  services: Pick<Services, 'db' | 'chats' | 'tasks'>;
}): string {
  const chatId = conversationId ?? split?.parentConversationId;
  const lines = chatId ? services.chats.messages(chatId, { limit: linesLookedAt }) : [];
  const said = lines.flatMap((line) => (isByOwner(services, line) ? line.body : []));
  const given: string[] = [];
  const seen = new Set<string>();
  for (let id = taskId ?? split?.parentTaskId; id && !seen.has(id); ) {
    seen.add(id);
    const task = services.tasks.repo.get(id);
    if (task && isHumanId(task.assignedBy ?? task.createdBy) && behindTask(task).length === 0)
      given.push(task.title, task.notes);
    id = task?.parentId;
  }
  return [...said, ...given].join('\n');
}

export function namesSite(words: string, site: string): boolean {
  const domain = registrableDomain(site);
  return domain !== undefined && partsOf(words).some((part) => registrableDomain(part) === domain);
}

export function namesAddress(words: string, address: string): boolean {
  return partsOf(words.toLowerCase()).includes(address.toLowerCase());
}

/** The names in the order that may mean them: "Eva", of "Eva Berg" and of "eva@home.example". */
export function namesMeaning(words: string, person: Addressee): string[] {
  return namedPeople(words).filter((word) => isCalled(person, word));
}

export function isCalled({ address, name = '' }: Addressee, word: string): boolean {
  const called: string[] = `${name} ${address.replace(/@.*/, '')}`.toLowerCase().match(/[\p{L}\p{M}]{2,}/gu) ?? [];
  return called.includes(word);
}

function partsOf(words: string): string[] {
  return words.split(/[\s"'<>(),;]+/).map((part) => part.replace(/[.!?:]+$/, ''));
}
