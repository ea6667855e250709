import { asObject, asText } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { unrefTimers } from '../../../common/time/timers.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import type { Services } from '../../services.ts';
import { originOf } from '../../visibility/company-chats.ts';
import { askCompany } from './ask-company.ts';

const arrivalMs = 10 * secondMs;

/**
 * On a member's PC: the room of a task of the company, which alone says who is in it. Nothing for any other task, and while
 * the company cannot be asked: it makes the room itself once something is said there.
 */
export async function openCompanyRoom(
  services: Pick<Services, 'log' | 'kv' | 'bus' | 'pcs' | 'secrets' | 'chats' | 'tasks' | 'devices'>,
  taskId: string,
): Promise<string | undefined> {
  const pcId = originOf(services, 'tasks', taskId);
  const task = services.tasks.repo.get(taskId);
  if (!pcId || !task) return undefined;
  const roomId = task.parentId ?? taskId;
  if (services.chats.get(roomId)) return roomId;
  const made = asObject(
    await guardedAsync(services.log, "a task's room not asked for", () =>
      askCompany(services, pcId, 'chats.thread', { taskId }),
    ),
  );
  return made.id === undefined ? undefined : whenHere(services, asText(made.id));
}

/** It comes with the records. */
function whenHere({ bus, chats }: Pick<Services, 'bus' | 'chats'>, chatId: string): Promise<string | undefined> {
  if (chats.get(chatId)) return Promise.resolve(chatId);
  return new Promise((resolve) => {
    const end = (id?: string) => {
      stop();
      unrefTimers.clear(timer);
      resolve(id);
    };
    const stop = bus.on('conversation.upserted', ({ id }) => id === chatId && end(id));
    const timer = unrefTimers.set(() => end(), arrivalMs);
  });
}
