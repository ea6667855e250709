import { expect, test } from 'vitest';
import type { RequestPlace } from '../../../common/records/security-request.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { danasCompany } from '../../../tests/support/test-company.ts';
import { restampIds } from '../../numbers/restamp/restamp-ids.ts';
import { noteColleagues } from '../../visibility/colleague-turn.ts';
import type { GateRequest, StepFacts } from '../gate/gate-request.ts';
import { Yes } from '../gate/yes.ts';
import { foreignLogin } from '../secrets/foreign-site.ts';
import { allowLogin, isLoginAllowed, keepGrant, staysWithout } from './lasting-grants.ts';
import { takeOlderGrants } from './take-older-grants.ts';

const site = 'new-shop.example';

async function company() {
  const made = await danasCompany();
  const { services, mara, ann } = made;
  services.settings.update({ security: { mode: 'trust', message: 'yes' } });
  const save = async (source: string) => {
    const fields = [{ field: 'password', kind: 'password' as const, value: 'correct-horse-7' }];
    await services.secrets.saveGroup({ id: 'sgr_shop', label: 'Shop', kind: 'login', source, fields });
  };
  await save('shop.example');
  const password = () => services.secrets.list()[0]?.id ?? '';
  const ask = (agentId: string, facts: StepFacts, people: string[]) => {
    const { id: runId } = services.runs.start({ agentId, trigger: 'message' });
    noteColleagues(services, runId, people);
    const capability = facts.login ? 'accounts' : 'message';
    const about = { summary: 'A step', fingerprint: runId, signal: AbortSignal.abort() };
    return services.security.gate({ agentId, runId, capability, ...about, ...facts });
  };
  const steps = {
    /** The shop's login goes to another site. */
    login: (people: string[] = [], agentId = mara) =>
      ask(agentId, { login: foreignLogin(services.secrets.find(password())!, site)?.login }, people),
    /** A letter for Ann. */
    letter: (agentId = mara) => ask(agentId, {}, [ann]),
  };
  return {
    ...made,
    ...steps,
    save,
    password,
    async always(step: Promise<{ ok: boolean }>) {
      expect((await step).ok).toBe(false);
      const [request] = services.security.requests();
      services.security.answer(request?.id ?? '', request?.place ? 'place' : 'setting');
    },
    listed: () => callMethod(services, 'security.grants', {}),
  };
}

test('whatever "Always" opened beside the settings stands in one list, and is asked about again once taken back', async () => {
  const { services, ann, login, letter, always, listed } = await company();
  const steps = [() => login(), () => login([ann]), () => letter()];
  for (const step of steps) {
    await always(step());
    services.clock.advance(1);
  }
  const grants = await listed();
  expect(grants.map(({ title, detail }) => [title, detail])).toEqual([
    ['Mara for Ann', 'Messages to other people'],
    ['"Shop" on new-shop.example', 'Mara for Ann may sign in there with it'],
    ['"Shop" on new-shop.example', 'Any agent may sign in there with it'],
  ]);
  for (const [at, step] of steps.toReversed().entries()) {
    expect(await step()).toMatchObject({ ok: true });
    await callMethod(services, 'security.takeBack', { id: grants[at]?.id });
    expect(await step()).toMatchObject({ ok: false });
  }
  expect(await listed()).toEqual([]);
});

type Asked = StepFacts & Pick<GateRequest, 'capability' | 'names'> & { people?: string[] };

/** A step for each kind of place that an "Always" may open. */
const places: Record<Exclude<RequestPlace['kind'], 'elsewhere'>, Asked> = {
  folder: { capability: 'read', path: '/srv/papers/a.txt' },
  site: { capability: 'web', site: 'news.example' },
  app: { capability: 'computer', app: 'Bank' },
  login: { capability: 'accounts', login: { id: 'sgr_x', entry: 'x', label: 'Shop', site } },
  connector: { capability: 'web', connector: { id: 'post', key: 'x', name: 'Post' } },
  reply: {
    capability: 'message',
    people: ['app:post'],
    names: { reply: { to: 'eva@y.example', only: 'eva@y.example', text: 'Yes' } },
  },
  person: { capability: 'message', people: ['per_tom'], hearer: { id: 'per_eva', name: 'Eva' } },
};

test.each(Object.entries(places))('after "Always" for a %s, nobody is asked about it again', async (kind, asked) => {
  const { services, mara } = await danasCompany();
  services.settings.update({ security: { mode: 'secure' } });
  const ask = async () => {
    const { people = [], ...facts } = asked;
    const { id: runId } = services.runs.start({ agentId: mara, trigger: 'message' });
    noteColleagues(services, runId, people);
    const about = { summary: 'A step', fingerprint: runId, signal: AbortSignal.abort() };
    return (await services.security.gate({ agentId: mara, runId, ...about, ...facts })).ok;
  };
  expect(await ask()).toBe(false);
  const [request] = services.security.requests();
  expect(request?.place?.kind).toBe(kind);
  services.security.answer(request?.id ?? '', 'place');
  expect(await ask()).toBe(true);
});

test('a kept answer says what goes on unasked without it', async () => {
  const { services, mara, ann } = await danasCompany();
  services.settings.update({ security: { mode: 'secure' } });
  const crowd = { agentId: mara, people: ['per_tom'] };
  const app = { id: 'post', key: 'k', name: 'Post' };
  const yeses = [
    { kind: 'app', given: app },
    { kind: 'tool', given: { ...app, offered: 'o', name: '"Add" of Post' } },
    { kind: 'people', given: { ...crowd, opened: { message: 'yes' } } },
    { kind: 'hearer', given: { ...crowd, hearer: ann } },
    { kind: 'reply', given: { ...crowd, address: 'eva@y.example' } },
  ] as const;
  const stays = () => yeses.map((yes) => staysWithout(services, yes));
  expect(stays().flat()).toEqual([]);
  for (const { kind, given } of yeses) keepGrant(services, kind, given);
  expect(stays()).toEqual([
    ['"Add" of Post still costs nothing'],
    ['any agent may still tell Post things'],
    ['messages to Ann stay open'],
    ['"Messages to other people" stays open as a whole'],
    [],
  ]);
  services.settings.update({ security: { mode: 'trust', money: 'yes' } });
  expect(stays().slice(0, 2)).toMatchObject([
    ['"Web" stays open as a whole', {}],
    ['"Spending money" stays open as a whole', {}],
  ]);
});

test('what was allowed for somebody’s turn lets the vault give the login out there, and nowhere else', async () => {
  const { services, mara, ann, login, always, password } = await company();
  await always(login([ann]));
  expect(await services.secrets.use(password(), Yes.to(mara), site)).toBe('correct-horse-7');
  await expect(services.secrets.use(password(), Yes.to(mara), 'evil.example')).rejects.toThrow('nobody allowed it');
});

test('it ends with the login and the person that it was given for', async () => {
  const { services, ann, save, login, letter, always, listed } = await company();
  await always(login());
  await always(letter());
  await save('bank.example');
  expect(await login()).toMatchObject({ ok: false });
  expect(await listed()).toMatchObject([{ title: 'Mara for Ann' }]);
  services.secrets.removeGroup('sgr_shop');
  services.clock.advance(1);
  await save('shop.example');
  expect(await login()).toMatchObject({ ok: false });
  services.people.revoke(ann);
  expect(await letter()).toMatchObject({ ok: false });
  expect(await listed()).toEqual([]);
});

test('what was allowed for somebody who led is asked about again once they are a member', async () => {
  const { services, ann, letter, always } = await company();
  await always(letter());
  for (const role of ['ceo', 'member']) {
    services.clock.advance(1);
    services.people.save({ id: ann, role });
    expect(await letter()).toMatchObject({ ok: role === 'ceo' });
  }
  services.clock.advance(1);
  services.security.answer(services.security.requests()[0]?.id ?? '', 'setting');
  expect(await letter()).toMatchObject({ ok: true });
});

test('it follows its agent when ids move, and is not for the one that gets the old id', async () => {
  const { services, mara, letter, always } = await company();
  services.db.run("INSERT INTO kv (ns, key, value, updated_at) VALUES ('security.colleagues', ?, ?, 1)", [
    `${mara} ext:tg:42:Kim Lee (Telegram)`,
    '{"message":"yes"}',
  ]);
  takeOlderGrants(services);
  services.clock.advance(1);
  await always(letter());
  const moved = new Map([[1, 2]]);
  const { ids } = restampIds(services.db, moved, new Map());
  const now = new Map(ids).get(mara) ?? '';
  expect(await callMethod(services, 'security.grants', {})).toMatchObject([
    { title: 'Mara for Ann' },
    { title: 'Mara for Kim Lee (Telegram) (external contact)' },
  ]);
  expect([await letter(now), await letter(mara)]).toMatchObject([{ ok: true }, { ok: false }]);
});

test('a yes for once ends within a day, also when the clock was a year ahead as it was given', async () => {
  const { services } = await company();
  const { clock } = services;
  const pass = { id: 'sgr_shop', entry: 'Shop', label: 'Shop', site };
  const now = clock.now();
  clock.advance(365 * dayMs);
  allowLogin(services, pass, 'once');
  expect(isLoginAllowed(services, pass)).toBe(true);
  clock.advance(now - clock.now());
  expect(isLoginAllowed(services, pass)).toBe(false);
  allowLogin(services, pass, 'once');
  expect(isLoginAllowed(services, pass)).toBe(true);
  clock.advance(dayMs + 1);
  expect(isLoginAllowed(services, pass)).toBe(false);
});
