import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import type { PeerHandler } from '../link/peer-method-roles.ts';
import { tellOtherPcs } from './notices-on-pcs.ts';

test("a person hears of their chats and to-dos at each of their PCs, once, but not of another PC's own affairs", async () => {
  const shown: Record<string, PeerHandler> = {};
  const start = async (name: string, others: string[]) => {
    const services = await testServices({
      devices: {
        register: (_: string, handler: PeerHandler) => void (shown[name] = handler),
        isOnline: () => true,
        relayNotice: async () => {},
        call: async (pc: string, _: string, notice: unknown) =>
          shown[pc]?.(JSON.parse(JSON.stringify(notice)), name, new AbortController().signal),
      },
    });
    for (const other of others) services.pcs.store.upsert(testDevice(other));
    tellOtherPcs(services);
    return services;
  };
  const [home, laptop, anns] = [
    await start('Home', ['Laptop', 'Ann']),
    await start('Laptop', ['Home']),
    await start('Ann', ['Home']),
  ];
  home.pcs.store.patch('Ann', { personId: 'per_ann00000' });
  const titles = () => [home, laptop, anns].map(({ host }) => host.notices.map(({ title }) => title));

  home.notifications.notify({ person: humanId }, { kind: 'todo', title: 'Due: Call Bo', body: '', taskId: 'bo' });
  home.notifications.notify('this PC', { kind: 'todo', title: 'Sign in to Claude again', body: '' });
  const seen: unknown[] = [];
  laptop.bus.on('notify', (notice) => void seen.push(notice));
  home.notifications.notify(
    { person: humanId },
    { kind: 'done', title: 'Ben gave on: Plan', body: '', taskId: 'plan', unlisted: true, toldIn: 'c' },
  );
  home.notifications.notify({ person: humanId }, { kind: 'done', title: 'Done: Plan', body: '', taskId: 'plan' });
  const look = { kind: 'important', title: 'Ben', body: 'Look', conversationId: 'c' } as const;
  home.notifications.notify({ person: 'per_ann00000' }, look);
  await expect.poll(titles).toEqual([['Due: Call Bo', 'Sign in to Claude again'], ['Due: Call Bo'], ['Ben']]);
  // The list of tasks shows the other one there, too.
  expect(seen).toMatchObject([{ title: 'Ben gave on: Plan', toldIn: 'c' }]);
});
