import { expect, test, vi } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { insertRows } from '../../../tests/support/insert-rows.ts';
import type { Services } from '../../services.ts';
import { twoPcs } from '../kinds/two-pcs.test-support.ts';

test('after a restore an agent has read what it answered since the backup, when that comes back from another PC', async () => {
  const { home, laptop, meet } = await twoPcs();
  const mara = home.agents.create({ name: 'Mara', createdBy: humanId }).id;
  const conversationId = home.chats.create({ title: 'Orders', agentIds: [mara], createdBy: humanId }).id;
  await meet();
  vi.spyOn(home.sync.records.stamps, 'areIncomplete', 'get').mockReturnValue(true);
  const say = (body: string) => laptop.chats.send({ conversationId, authorId: humanId, body, deliver: false });
  const read = say('Order ten chairs');
  insertRows(laptop.db, 'context_items', {
    agent_id: mara,
    conversation_id: 'main',
    item_id: 't1',
    kind: 'message',
    ref: `msg:${read.id}`,
    order: 1,
  });
  await meet();
  const unread = ({ chats }: Services) => {
    const upTo = chats.members(conversationId).find(({ memberId }) => memberId === mara)?.readSeq ?? 0;
    return chats.messages(conversationId).flatMap(({ seq, body }) => (seq > upTo ? body : []));
  };
  expect(unread(home)).toEqual([]);

  say('And a table');
  await meet();
  expect(unread(home)).toEqual(['And a table']);
});
