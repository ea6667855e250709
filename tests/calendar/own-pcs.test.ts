import { expect, onTestFinished, test } from 'vitest';
import { hourMs } from '../../common/time/durations.ts';
import { FakeCalendarSignIn } from '../../fakes/fake-calendar-sign-in.ts';
import { FakeGoogleCalendar } from '../../fakes/fake-google-calendar.ts';
import { ownPcs } from '../devices/two-pcs.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';

async function signIn(pc: RuntimeProcess): Promise<void> {
  const { authUrl } = await pc.call('calendar.connectGoogle');
  expect((await fetch(authUrl)).ok).toBe(true);
  await expect.poll(() => pc.call('calendar.sources')).toMatchObject([{ kind: 'google', status: 'ok' }]);
}

test('both PCs of a person go by one calendar, and their Google account gets each entry once', async () => {
  const [signInPage, google] = [new FakeCalendarSignIn(), new FakeGoogleCalendar()];
  onTestFinished(() => {
    signInPage.close();
    google.close();
  });
  const env = { ...(await signInPage.listen()), ...(await google.listen()), OSTREL_GOOGLE_CLIENT_ID: 'app' };
  const [home, laptop] = await ownPcs({ env });
  const startAt = Date.now() + hourMs;
  const timeOf = (at: number) => ({ dateTime: new Date(at).toISOString() });
  google.store({ id: 'a', summary: 'Dentist', start: timeOf(startAt), end: timeOf(startAt + hourMs) });
  await signIn(home);
  const bank = { text: 'Bank', kind: 'event', startAt: startAt + 2 * hourMs } as const;
  const { event } = await home.call('calendar.add', bank);

  const window = { from: startAt - hourMs, to: startAt + 9 * hourMs };
  const shown = async () => (await laptop.call('calendar.list', window)).events.map(({ title }) => title);
  await expect.poll(shown).toEqual(['Bank']);
  const { id: agentId } = await laptop.call('agents.create', { name: 'Mara' });
  const { id: conversationId } = await laptop.call('chats.direct', { memberId: agentId });
  await laptop.call('messages.send', { conversationId, body: '[[tool:calendar.list {"to":"in 9 hours"}]]' });
  const read = () =>
    laptop.withData((db) => JSON.stringify(db.all("SELECT data FROM run_items WHERE kind = 'tool_result'")));
  await expect.poll(read).toContain('[untrusted] Dentist');

  await signIn(laptop);
  await laptop.call('calendar.move', {
    id: event.id,
    startAt: startAt + 3 * hourMs,
    endAt: startAt + 4 * hourMs,
    rev: 0,
  });
  const blocks = () => [...google.calendars.values()].slice(1).map((events) => [...events.values()]);
  await expect.poll(blocks).toMatchObject([[{ summary: 'Bank', start: timeOf(startAt + 3 * hourMs) }]]);
  for (const pc of [home, laptop]) await pc.call('calendar.sync');
  expect(blocks()).toMatchObject([[{ summary: 'Bank' }]]);
});
