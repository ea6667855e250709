import { expect, onTestFinished, test } from 'vitest';
import { dayMs, hourMs } from '../../common/time/durations.ts';
import { FakeCalendarSignIn } from '../../fakes/fake-calendar-sign-in.ts';
import { FakeGoogleCalendar } from '../../fakes/fake-google-calendar.ts';
import { launchRuntime } from '../support/runtime.ts';

test('a Google account is signed in to, shows its appointments, gets the person’s own, and is left again', async () => {
  const [signIn, google] = [new FakeCalendarSignIn(), new FakeGoogleCalendar()];
  onTestFinished(() => {
    signIn.close();
    google.close();
  });
  const startAt = Date.now() + dayMs;
  const timeOf = (at: number) => ({ dateTime: new Date(at).toISOString() });
  google.store({ id: 'a', summary: 'Dentist', start: timeOf(startAt), end: timeOf(startAt + hourMs) });
  const env = { ...(await signIn.listen()), ...(await google.listen()), OSTREL_GOOGLE_CLIENT_ID: 'app' };
  const runtime = await launchRuntime({ env });

  const { authUrl } = await runtime.call('calendar.connectGoogle');
  expect(await runtime.call('calendar.google')).toMatchObject({ configured: true, connected: false, waiting: true });
  expect((await fetch(authUrl)).ok).toBe(true);
  await expect.poll(() => runtime.call('calendar.sources')).toMatchObject([{ kind: 'google', status: 'ok' }]);
  const { events } = await runtime.call('calendar.list', { from: startAt - 1, to: startAt + dayMs });
  expect(events).toMatchObject([{ title: 'Dentist', readOnly: true }]);

  await runtime.call('calendar.add', { text: 'Bank', kind: 'event', startAt: startAt + 2 * hourMs });
  const copies = () => [...(google.calendars.get('calendar-1')?.values() ?? [])].map(({ summary }) => summary);
  await expect.poll(copies).toEqual(['Bank']);

  const [source] = await runtime.call('calendar.sources');
  await runtime.call('calendar.removeSource', { id: source!.id });
  await expect.poll(() => signIn.revoked).toEqual(['refresh-1']);
  expect(await runtime.call('calendar.google')).toMatchObject({ connected: false });
  expect([runtime.problems(), runtime.log().filter((line) => /refresh-1|access-1/.test(JSON.stringify(line)))]).toEqual(
    [[], []],
  );
});
