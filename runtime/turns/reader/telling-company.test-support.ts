import { vi } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import type { Account } from '../../../common/records/account.ts';
import { hourMs, minuteMs } from '../../../common/time/durations.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { addColleague } from '../../../tests/support/colleague.ts';
import { settled, testTurns } from '../../../tests/support/test-turns.ts';
import { anAccount } from '../../models/accounts/account.test-support.ts';

/** Each begins the words of what was told there, one for each record: "homeqtask". */
export const places = ['homeq', 'cloudq', 'piaq', 'kimq'] as const;
export type Place = (typeof places)[number];

export function wordsIn(value: unknown): string[] {
  return [...new Set(JSON.stringify(value).match(new RegExp(`(?:${places.join('|')})[a-z]+`, 'g')))].sort();
}

/** Two servers: "llama" at home and "cloud" on the web. */
export async function withHomeAndCloud() {
  const listed = ({ id }: Account) => [{ model: id, name: id, efforts: [] }];
  const company = await testTurns({ engine: { listModels: async (account) => listed(account) } });
  const { services, attempts } = company;
  for (const { id } of services.accounts.list()) services.accounts.update(id, { enabled: false });
  const save = (id: string, baseUrl: string) =>
    services.accounts.save(anAccount({ id, label: id, provider: 'compatible', auth: 'none', baseUrl }));
  save('llama', 'http://127.0.0.1:9/v1');
  save('cloud', 'https://cloud.example/v1');
  vi.spyOn(services.accounts, 'checkNow').mockImplementation(async (id) => {
    services.accounts.save({ ...services.accounts.require(id), state: 'ok' });
  });
  await services.catalog.refresh({ force: true });
  services.settings.update({ routing: { costMode: 'balanced' }, security: { mode: 'trust' } });
  /** The next turn that reads this chat, once its agents have ended others. Any other agent's turn may begin first, and waits. */
  const turnIn = async (chatId: string) => {
    for (;;) {
      const place = attempts.findIndex(({ agentId }) => services.chats.isMember(chatId, agentId));
      const [turn] = place < 0 ? [] : attempts.splice(place, 1);
      if (turn && services.runs.get(turn.runId)?.conversationId === chatId) return turn;
      await (turn ? turn.end('<idle/>') : settled());
    }
  };
  return { ...company, turnIn };
}

/**
 * Ben works at home, Mara in the cloud. The owner told each of them something alone; Mara was also told something by the
 * colleague Pia, and by Kim, who writes from outside.
 */
export async function tellingCompany() {
  const company = await withHomeAndCloud();
  const { services, mara, ben, chat, say, attempts, turnIn, pass } = company;
  services.agents.update(ben, { modelPolicy: { pin: 'compatible:llama' } });
  services.agents.update(mara, { modelPolicy: { prefer: ['compatible:cloud'] } });
  const pia = addColleague(services, { name: 'Pia', scopes: { spaces: [], startChats: true, assignAgents: true } }).id;
  const kim = 'ext:tg:42:Kim';

  const files: Partial<Record<Place, string>> = {};
  const tell = async (place: Place, agentId: string, authorId?: string) => {
    const room = chat([agentId], { title: `Health ${place}chat`, people: authorId === pia ? [pia] : [] });
    if (authorId === kim) services.chats.setMembers(room, { add: [kim] }, humanId);
    const stored = await services.files.put(Buffer.from(`Blood ${place}file`), `blood-${place}name.txt`, 'text/plain');
    files[place] = stored.id;
    services.media.record(stored, room);
    const author = authorId && { authorId, ...(authorId === kim && { authorKind: 'external' as const }) };
    say(room, `I have gout, ${place}line.`, { attachments: [{ ...stored, fileId: stored.id }], ...author });
    const turn = await turnIn(room);
    const call = toolsOf(services, agentId, { runId: turn.runId, conversationId: room });
    const at = new Date(services.clock.now() + 9 * hourMs).toISOString();
    const made = [
      await call('tasks.add', { title: `Find a doctor ${place}task`, notes: `${place}why`, for: 'me', quest: 'new' }),
      await call('tasks.remind', { at, text: `Ask the doctor ${place}remind` }),
      await call('memory.write', {
        title: `Gout ${place}title`,
        description: 'Gout',
        text: `${place}note`,
        folder: 'company',
      }),
      await call('chat.notes.write', { text: `Gout ${place}pad` }),
    ];
    await turn.end(`Eat no offal, ${place}answer.`);
    const refused = made.flatMap(({ isError, text }) => (isError ? text : []));
    if (refused.length > 0) throw new Error(refused.join('\n'));
    return room;
  };
  const rooms: Record<Place, string> = {
    homeq: await tell('homeq', ben),
    cloudq: await tell('cloudq', mara),
    piaq: await tell('piaq', mara, pia),
    kimq: await tell('kimq', mara, kim),
  };
  await pass(minuteMs);
  for (let turn = attempts.shift(); turn; turn = attempts.shift()) {
    await turn.end('<idle/>');
    await settled();
  }
  const tasks = services.tasks.list({ includeSteps: true });
  const taskOf = (place: Place) => tasks.find(({ title }) => title.includes(`${place}task`))?.id ?? '';
  return { ...company, pia, kim, rooms, files, taskOf };
}
