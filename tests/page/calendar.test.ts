import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { hourMs } from '../../common/time/durations.ts';
import { FakeCalendarSignIn } from '../../fakes/fake-calendar-sign-in.ts';
import { launchRuntime } from '../support/runtime.ts';
import { seriousProblems, smallTouchTargets } from './accessibility.ts';
import { finger, keys, mouse } from './hands.ts';
import { openTasks } from './tasks-page.ts';

const password = 'quokka-4711';

/** A published calendar, and an account of one calendar behind a password. Both hold one appointment soon. */
async function calendarServer(): Promise<string> {
  const event = (title: string, hours: number) => {
    const start = new Date(Date.now() + hours * hourMs).toISOString().replace(/[-:]|\.\d+/g, '');
    const lines = [
      'BEGIN:VEVENT',
      `UID:${title}`,
      `DTSTART:${start}`,
      'DURATION:PT1H',
      `SUMMARY:${title}`,
      'LOCATION:Hall 2',
      'ORGANIZER:mailto:bo@example.org',
      'X-GOOGLE-CONFERENCE:https://meet.google.com/abc-defg-hij',
    ];
    return ['BEGIN:VCALENDAR', 'X-WR-CALNAME:Club', ...lines, 'END:VEVENT', 'END:VCALENDAR'].join('\r\n');
  };
  const href = '<d:href>/home/</d:href>';
  const account = `<d:current-user-principal>${href}</d:current-user-principal>
    <c:calendar-home-set>${href}</c:calendar-home-set><d:resourcetype><c:calendar/></d:resourcetype>`;
  const server = createServer(({ method, headers }, response) => {
    if (method === 'GET') return response.end(event('Training', 1));
    const [, login = ''] = headers.authorization?.split(' ') ?? [];
    if (!Buffer.from(login, 'base64').toString().endsWith(`:${password}`)) return response.writeHead(401).end();
    const prop = method === 'REPORT' ? `<c:calendar-data>${event('Dentist', 2.5)}</c:calendar-data>` : account;
    response.writeHead(207).end(`<d:multistatus xmlns:d="DAV:" xmlns:c="urn:ietf:params:xml:ns:caldav"><d:response>
      ${href}<d:propstat><d:prop>${prop}</d:prop><d:status>HTTP/1.1 200 OK</d:status></d:propstat>
      </d:response></d:multistatus>`);
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test.each([mouse, finger, keys])(
  'by $by, calendars are connected by link and by password, and their appointments stand in day and week',
  async (hand) => {
    const onPhone = hand === finger;
    const server = await calendarServer();
    const runtime = await launchRuntime({ env: { TAMSEL_ICLOUD_CALDAV: server } });
    const { page, view } = await openTasks(runtime, hand.screen);
    const open = (route: string) => page.evaluate((hash) => void (location.hash = hash), route);
    const field = (name: string) => page.getByRole('textbox', { name, exact: true });
    const row = (name: string) => page.locator('.setting', { has: page.getByText(name, { exact: true }) });
    const add = (name: RegExp) => hand.press(page.locator('.setting', { hasText: name }).getByRole('button'));

    await open('/settings/calendar');
    await page.getByText('No calendar connected').waitFor();
    await field('Calendar link').fill(`${server}/club.ics`);
    await add(/^Add calendar by link/);
    await row('Club').getByText('Synced just now').waitFor();
    await field('Server (optional)').fill('http://cloud.example.com');
    await page.getByText('Give the server address as https://').waitFor();
    await field('Server (optional)').fill('');
    await field('CalDAV address').fill('anna@icloud.com');
    for (const typed of ['wrong', password]) {
      await field('App password').fill(typed);
      // Nobody types so fast that two taps at one place could pass for a double tap.
      await page.waitForTimeout(500);
      await add(/^Add CalDAV account/);
      await expect.poll(() => field('App password').inputValue()).toBe('');
      if (typed === 'wrong') await page.getByRole('alert').waitFor();
    }
    await row('anna@icloud.com').getByText('Synced just now').waitFor();
    expect(await seriousProblems(page)).toEqual([]);
    if (onPhone) expect(await smallTouchTargets(page)).toEqual([]);

    await page.getByLabel('Work ends').fill('07:00');
    await page.getByLabel('Work ends').press('Enter');
    await page.getByText('Work has to end after it starts.').waitFor();
    await expect.poll(() => page.getByLabel('Work ends').inputValue()).toBe('20:00');

    await open('/tasks');
    await view.section('Next').getByText('Training').waitFor();
    await hand.press(view.section('Next').getByRole('button', { name: /Dentist/ }));
    const details = page.getByRole('dialog', { name: 'Dentist' });
    await details.getByText('Hall 2').waitFor();
    await details.getByText('This calendar sends no invitations').waitFor();
    await details.getByRole('button', { name: 'meet.google.com' }).waitFor();
    await view.looksRight();
    await page.keyboard.press('Escape');
    await hand.press(page.getByRole('radio', { name: onPhone ? 'Calendar' : 'Week' }));
    await view.section('Calendar').getByText('Training').waitFor();
    await view.looksRight();
    const pickDay = () => hand.press(page.getByTitle(/choose a day$/));
    await pickDay();
    for (let month = 0; month < 3; month++) await hand.press(view.button('Next month'));
    await hand.press(page.locator('.month-picker .days button').nth(20));
    await view
      .section('Calendar')
      .getByText(/^Connected calendars are read until /)
      .waitFor();
    await pickDay();
    await hand.press(page.locator('.month-picker').getByRole('button', { name: 'Today' }));

    await open('/settings/calendar');
    await hand.press(page.getByRole('switch', { name: 'Show Club on the Tasks page' }));
    await open('/tasks');
    await view.section('Calendar').getByText('Dentist').waitFor();
    expect(await view.section('Calendar').getByText('Training').count()).toBe(0);
  },
);

test('a Google account is signed in to by an app of the person’s own', async () => {
  const google = new FakeCalendarSignIn();
  google.answer = { expires_in: 1 };
  onTestFinished(() => google.close());
  const { page, view } = await openTasks(await launchRuntime({ env: await google.listen() }), mouse.screen);
  await page.evaluate(() => void (location.hash = '/settings/calendar'));
  const row = page.locator('.setting', { hasText: 'Connect Google Calendar' });
  await row.getByText('No Google app in this build').waitFor();
  await view.button('Advanced').click();
  await view.button('Set up: Use your own Google app').click();
  await page.getByRole('textbox', { name: 'Client ID' }).fill('mine');
  await page.getByText('Client IDs end in .apps.googleusercontent.com').waitFor();
  await page.getByRole('textbox', { name: 'Client ID' }).fill('mine.apps.googleusercontent.com');
  await page.getByRole('textbox', { name: 'Client secret' }).fill('shh');
  expect(await seriousProblems(page)).toEqual([]);
  await view.button('Save').click();

  await row.getByRole('button', { name: 'Connect' }).click();
  const opened = page.waitForEvent('popup');
  await view.button('Open the sign-in page').click();
  await opened;
  await page.getByRole('switch', { name: 'Show Google Calendar on the Tasks page' }).waitFor();
  await row.waitFor({ state: 'detached' });
  expect(google.asked[0]).toMatchObject({ client_id: 'mine.apps.googleusercontent.com', client_secret: 'shh' });

  google.failure = { status: 400, error: 'invalid_grant' };
  await view.button('Sync now').click();
  await view.button('Connect again').click();
  await view.button('Open the sign-in page').waitFor();
});
