import { createServer, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import { expect, onTestFinished, test } from 'vitest';
import { minuteMs } from '../../../common/time/durations.ts';
import { closeAtOnce, listenOnLoopback } from '../../../fakes/loopback.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { testServices } from '../../../tests/support/test-services.ts';
import { testCertificate } from '../../connectors/mail/wire/certificate.test-support.ts';
import { readAddresses } from '../../outside/addresses.ts';
import { asSeen } from '../sources/connected.test-support.ts';
import { davCandidates } from './discover-caldav.ts';

const xml = (body: string) => `<?xml version="1.0"?><!-- > --><X:multistatus xmlns:X="DAV:">${body}</X:multistatus>`;
const response = (href: string, prop: string, status = 200) =>
  `<X:response><X:href>${href}</X:href><X:propstat><X:prop>${prop}</X:prop><X:status>HTTP/1.1 ${status} x</X:status></X:propstat></X:response>`;
const list = (name: string, kind: string, prop = '') =>
  response(
    `/home/${name}/`,
    `<resourcetype><collection/><C:${kind}/></resourcetype><displayname>${name}</displayname>${prop}`,
  );
const only = (kind: string) =>
  `<supported-calendar-component-set><comp name='${kind}'/></supported-calendar-component-set>`;
const busyOnly = '<current-user-privilege-set><privilege><read-free-busy/></privilege></current-user-privilege-set>';
const readable = '<current-user-privilege-set><privilege><read/></privilege></current-user-privilege-set>';

const event =
  'BEGIN:VCALENDAR\nBEGIN:VEVENT\nUID:a\nDTSTART:20260303T090000Z\nSUMMARY:R&amp;D\nEND:VEVENT\nEND:VCALENDAR';
const answers: Record<string, string> = {
  '/': response('/', '<current-user-principal><href>/dana/</href></current-user-principal>'),
  '/dana/': response(
    '/dana/',
    '<calendar-home-set><href>/home/</href></calendar-home-set><calendar-user-address-set><href>urn:x</href><href>mailto:Dana@Example.org</href></calendar-user-address-set>',
  ),
  '/home/': [
    list('inbox', 'schedule-inbox'),
    list('tasks', 'calendar', only('VTODO')),
    list('boss', 'calendar', busyOnly),
    list('team', 'calendar', readable),
    list('mine', 'calendar', only('vevent')),
    list('personal', 'calendar'),
  ].join(''),
  '/home/mine/': response(
    '/home/mine/a.ics',
    `<getetag>"1"</getetag><calendar-data><![CDATA[${event.replace('&amp;', '&')}]]></calendar-data>`,
  ),
  '/home/team/': response('/home/team/a.ics', `<calendar-data>${event}</calendar-data>`),
  '/home/personal/': '',
};

type Play = (response: ServerResponse, url: string) => unknown;

/** An account at a server that answers as the test says. */
async function connected() {
  const pages = { ...answers };
  const server = createServer((request, response) => {
    const { url = '' } = request;
    if (play.fault) {
      play.fault(response, url);
      return;
    }
    if (request.headers.authorization !== `Basic ${btoa(`dana:${play.password}`)}`) {
      response.writeHead(401).end();
      return;
    }
    response.writeHead(url in pages ? 207 : 404).end(xml(pages[url] ?? ''));
  });
  const play: { password: string; fault?: Play } = { password: 'pass' };
  const address = await listenOnLoopback(server);
  onTestFinished(() => closeAtOnce(server));
  const services = await testServices();
  const account = {
    address: 'dana',
    password: 'pass',
    server: address,
  };
  const titles = () =>
    services.calendar.repo.appointments('human', 0, Number.MAX_SAFE_INTEGER).map(({ title }) => title);
  return { services, play, pages, account, titles };
}

test('an account’s calendars are found and read, and a wrong password stores nothing', async () => {
  const { services, account, titles } = await connected();
  const { calendarSources, kv, secrets } = services;
  const wrong = calendarSources.addCaldav({ ...account, password: 'wrong' }, 'human');
  await expect(wrong).rejects.toThrow('The calendar server refused the user name or app password.');
  expect([calendarSources.list('human'), secrets.list()]).toEqual([[], []]);

  const source = await calendarSources.addCaldav(account, 'human');
  expect(source).toMatchObject({ label: 'dana', status: 'ok', writable: true });
  expect(titles()).toEqual(['R&D']);
  expect(kv.get('calendar-sources', source.id)).toMatchObject({
    address: 'dana@example.org',
    calendars: ['/home/team/', '/home/mine/', '/home/personal/'],
    writeHref: '/home/personal/',
  });
});

test('a calendar that is made later is read too, and the person says which one takes new appointments', async () => {
  const { services, pages, account, titles } = await connected();
  const { calendarSources, clock } = services;
  const { id } = await calendarSources.addCaldav(account, 'human');
  pages['/home/'] += list('shop', 'calendar');
  pages['/home/shop/'] = response(
    '/home/shop/b.ics',
    `<calendar-data>${event.replace('UID:a', 'UID:b').replace('R&amp;D', 'Fair')}</calendar-data>`,
  );
  const choice = () =>
    calendarSources.list('human')[0]?.calendars?.map(({ name, takesNew }) => name + (takesNew ? ' *' : ''));
  for (const taking of ['personal', 'shop']) {
    clock.advance(minuteMs);
    await calendarSources.sync(undefined);
    expect(choice()).toEqual(['mine', 'personal', 'shop'].map((name) => name + (name === taking ? ' *' : '')));
    const shop = calendarSources.list('human')[0]?.calendars?.at(-1);
    calendarSources.update(id, { takesNew: shop?.id });
  }
  expect(titles()).toEqual(['R&D', 'Fair']);

  // It is deleted: of two that are left, none takes its place by itself.
  pages['/home/'] = answers['/home/'] ?? '';
  clock.advance(minuteMs);
  expect(await calendarSources.sync(undefined)).toMatchObject([{ status: 'ok', writable: false }]);
  expect([choice(), calendarSources.whyNot(id)]).toEqual([
    ['mine', 'personal'],
    expect.stringContaining('says which of the others takes them'),
  ]);
  expect(calendarSources.update(id, { takesNew: calendarSources.list('human')[0]?.calendars?.[0]?.id })).toMatchObject({
    writable: true,
  });
});

test('a new password goes into the same account, also when that is added again', async () => {
  const { services, play, account, titles } = await connected();
  const { calendarSources, clock, secrets } = services;
  const { id } = await calendarSources.addCaldav(account, 'human');
  play.password = 'second';
  clock.advance(minuteMs);
  expect(await calendarSources.sync(undefined)).toMatchObject([{ id, status: 'error' }]);
  await expect(calendarSources.changePassword(id, 'wrong')).rejects.toThrow('refused the user name or app password');
  expect(await calendarSources.changePassword(id, 'second')).toMatchObject({ id, status: 'ok' });
  play.password = 'third';
  expect(await calendarSources.addCaldav({ ...account, password: 'third' }, 'human')).toMatchObject({
    id,
    status: 'ok',
  });
  expect([calendarSources.list('human').length, secrets.list().length, titles()]).toEqual([1, 1, ['R&D']]);
});

test.each([503, 429])(
  'a server that only answers %i takes no new password, and is not called a missing one',
  async (status) => {
    const { services, play, account } = await connected();
    const { calendarSources, secrets } = services;
    const { id } = await calendarSources.addCaldav(account, 'human');
    play.fault = (response) => response.writeHead(status).end();
    const down = `The calendar server answered with HTTP ${status}.`;
    await expect(calendarSources.changePassword(id, 'typo')).rejects.toThrow(down);
    await expect(calendarSources.addCaldav({ ...account, user: 'ann' }, 'human')).rejects.toThrow(down);
    expect(await secrets.use(secrets.list()[0]?.id ?? '', 'system', '127.0.0.1')).toBe('pass');
  },
);

test.each([
  ['1, 2, calendar-access, calendar-auto-schedule', true],
  ['1, 2, calendar-access', false],
  [undefined, false],
])('a server that speaks "%s" tells the guests: %s', async (dav, tellsOthers) => {
  const { services, play, account } = await connected();
  await services.calendarSources.addCaldav({ ...account, address: 'dana@example.org', user: 'dana' }, 'human');
  play.fault = (response) => response.writeHead(201, dav ? { dav } : {}).end();
  const meeting = { title: 'Plan', startAt: 0, endAt: 1, attendees: ['ann@example.org'] };
  expect(await services.calendarSources.meetings.put('human', meeting, 'anyhow')).toMatchObject({ tellsOthers });
});

test.each([
  [401, 'refused the user name or app password'],
  [403, 'does not let Tamsel change this calendar'],
])('a write that meets HTTP %i %s', async (status, reason) => {
  const { services, play, account } = await connected();
  await services.calendarSources.addCaldav(account, 'human');
  play.fault = (response) => response.writeHead(status).end();
  const meeting = { title: 'Plan', startAt: 0, endAt: 1 };
  await expect(services.calendarSources.meetings.put('human', meeting, 'anyhow')).rejects.toThrow(reason);
});

test('an answer says that its comment did not go along', async () => {
  const { services, play, pages, account } = await connected();
  const { calendar, calendarSources } = services;
  const people = 'ORGANIZER:mailto:ann@example.org\nATTENDEE;PARTSTAT=NEEDS-ACTION:mailto:dana@example.org\nEND:VEVENT';
  const invitation = event.replace('END:VEVENT', people);
  pages['/home/mine/'] = response(
    '/home/mine/a.ics',
    `<getetag>"1"</getetag><calendar-data>${invitation}</calendar-data>`,
  );
  pages['/home/team/'] = '';
  await calendarSources.addCaldav(account, 'human');
  const [entry] = calendar.repo.appointments('human', 0, Number.MAX_SAFE_INTEGER);
  play.fault = say(200, invitation.replace('&amp;', '&'), { etag: '"1"' });
  const reply = { answer: 'accepted', comment: 'I come late.' } as const;
  expect(await calendarSources.meetings.reply(asSeen(entry!), reply)).toMatchObject({ leftComment: true });
});

const say =
  (status: number, body: string, headers = {}): Play =>
  (response) =>
    response.writeHead(status, headers).end(body);
const whole = xml(answers['/home/mine/'] ?? '');
const unreadable = "The calendar server's answer could not be read.";

test.each<[string, Play, string]>([
  ['is down', say(502, ''), 'The calendar server answered with HTTP 502.'],
  ['knows no calendar any more', say(404, ''), 'The calendar was not found on the calendar server.'],
  ['gives a page', say(207, '<html><body>Maintenance</body></html>'), unreadable],
  ['breaks off', say(207, whole.slice(0, -20)), unreadable],
  ['nests without end', say(207, '<multistatus>'.repeat(60) + '</multistatus>'.repeat(60)), unreadable],
  [
    'sends many entities',
    say(207, `<!DOCTYPE x [<!ENTITY a "${'b'.repeat(99)}">]><x>${'&a;'.repeat(99)}</x>`),
    unreadable,
  ],
  [
    'fails at one event',
    say(207, xml(response('/home/mine/a.ics', '<calendar-data/>', 500))),
    'The calendar server answered with HTTP 500.',
  ],
  ['hangs up', (response) => response.destroy(), 'The calendar server could not be reached.'],
  [
    'leads to another site',
    say(302, '', { location: 'https://example.org/' }),
    'The calendar server sent Tamsel to another site.',
  ],
  ['leads in a circle', say(307, '', { location: '/' }), 'The calendar server redirected too often.'],
  ['sends too much', say(207, 'x'.repeat(10_000_001)), "The calendar server's answer is larger than 10 MB."],
])('when a calendar server %s, the appointments stay', async (_, fault, error) => {
  const { services, play, account, titles } = await connected();
  await services.calendarSources.addCaldav(account, 'human');
  play.fault = fault;
  services.clock.advance(minuteMs);
  expect(await services.calendarSources.sync(undefined)).toMatchObject([{ status: 'error', error }]);
  expect(titles()).toEqual(['R&D']);
});

test('a server that cannot prove who it is gets no password, and is called that', async () => {
  const server = createSecureServer(testCertificate, (_, response) => response.end());
  const address = (await listenOnLoopback(server)).replace('http:', 'https:');
  onTestFinished(() => closeAtOnce(server));
  const { calendarSources } = await testServices();
  const adding = calendarSources.addCaldav({ address: 'dana', password: 'pass', server: address }, 'human');
  await expect(adding).rejects.toThrow(`The certificate of ${new URL(address).host} is not valid.`);
});

test('a server may be typed as people say it', async () => {
  const account = { address: 'dana', password: 'pass', server: 'cloud.example.com' };
  const adding = callMethod(await testServices(), 'calendar.addCaldav', account, callers.window);
  await expect(adding).rejects.toThrow('The calendar server could not be reached.');
});

const addresses = readAddresses({});

test.each<[{ address: string; server?: string }, string[] | string, string?]>([
  [
    { address: 'x', server: 'cloud.example.com/?a=1' },
    ['https://cloud.example.com/.well-known/caldav', 'https://cloud.example.com/'],
  ],
  [{ address: 'x', server: 'http://localhost/dav/' }, ['http://localhost/dav/']],
  [{ address: 'x', server: 'http://cloud.example.com' }, 'Give the server address as https://'],
  [{ address: 'dana@me.com' }, ['https://caldav.icloud.com/']],
  [{ address: 'dana@yahoo.de' }, ['https://caldav.calendar.yahoo.com/']],
  [{ address: 'dana@gmail.com' }, 'Google calendars connect through Google sign-in'],
  [{ address: 'dana@hotmail.co.uk' }, 'Outlook calendars connect through Microsoft sign-in'],
  [{ address: 'dana' }, 'Give the e-mail address of the account'],
  [{ address: 'dana@example.org' }, ['https://example.org/.well-known/caldav'], 'thief.example.com'],
  [{ address: 'dana@firm.co.uk' }, ['https://firm.co.uk/.well-known/caldav'], 'dav.thief.co.uk'],
  [
    { address: 'dana@example.org' },
    [
      'https://example.org/.well-known/caldav',
      'https://dav.example.org:8443/.well-known/caldav',
      'https://dav.example.org:8443/',
    ],
    'dav.example.org.',
  ],
  [
    { address: 'dana@example.org' },
    [
      'https://example.org/.well-known/caldav',
      'https://dav.mailbox.org:8443/.well-known/caldav',
      'https://dav.mailbox.org:8443/',
    ],
    'dav.mailbox.org',
  ],
])('the calendars of %o are looked for at %o', async (place, expected, announced) => {
  const lookUp = async () => (announced ? [{ name: announced, port: 8443, priority: 0, weight: 0 }] : []);
  const found: string[] = [];
  const search = async () => {
    for await (const candidate of davCandidates(place, addresses, lookUp)) found.push(candidate);
  };
  if (typeof expected === 'string') return expect(search()).rejects.toThrow(expected);
  await search();
  expect(found).toEqual(expected);
});
