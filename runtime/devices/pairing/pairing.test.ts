import { randomBytes } from 'node:crypto';
import { expect, test, vi } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { systemClock } from '../../../common/time/clock.ts';
import { toBase64Url } from '../../../machine/encodings.ts';
import { companyIdOf } from '../company/company-id-code.ts';
import { certText } from '../company/signed-formats.ts';
import { newEphemeral } from '../link/agreement.ts';
import { testDevice } from '../link/link.test-support.ts';
import { askTarget, reveal } from './ask-target.ts';
import type { CompanyAnswer } from './company-answer.ts';
import { findByCode } from './find-by-code.ts';
import { mac } from './pairing-crypto.ts';
import { PairingJoiner } from './pairing-joiner.ts';
import { PairingTarget } from './pairing-target.ts';
import { readDecision } from './read-decision.ts';

const ignore = () => {};

/**
 * A laptop that asks a home PC to join. `between` may change what either hears. Another PC that holds the company's key
 * answers every search first.
 */
function meeting(
  between: (heard: JsonObject, message: JsonObject) => JsonObject = (heard) => heard,
  answersFirst: readonly string[] = [],
) {
  const [laptop, company] = [testDevice('dev_laptop0000'), testDevice('')];
  const key = toBase64Url(company.publicKey);
  const code = companyIdOf(key);
  const infoOf = ({ deviceId, publicKey }: typeof laptop, name: string) => {
    return { id: deviceId, name, kind: 'pc', pub: toBase64Url(publicKey), addresses: [] };
  };
  const shared = {
    clock: systemClock,
    log: { debug: ignore, info: ignore, warn: ignore, error: ignore },
    changed: vi.fn(),
  };
  const joined = vi.fn(async () => undefined);
  const pcs = [...answersFirst, 'dev_home000000'].map((id) => {
    const pc = testDevice(id);
    const unsigned = { company: key, device: 1, user: 1, key: toBase64Url(pc.publicKey) };
    const cert = { ...unsigned, sig: toBase64Url(company.sign(Buffer.from(certText(unsigned)))) };
    const target = new PairingTarget({
      ...shared,
      identity: pc,
      cert: () => cert,
      companyName: () => 'Acme',
      personName: () => undefined,
      isFindable: () => true,
      self: () => infoOf(pc, 'Home'),
      meaningOf: async (typed) => (typed === code ? { kind: 'company' } : undefined),
      refusal: () => undefined,
      link: async () => ({ v: 1 }) as CompanyAnswer,
      unlink: ignore,
      shown: ignore,
    });
    return { target, found: { deviceId: id, pub: unsigned.key, addresses: [`http://${id}`], proof: cert } };
  });
  const { target, found } = pcs.at(-1)!;
  const targetAt = (address: string) => pcs.find((pc) => pc.found.addresses.includes(address))?.target ?? target;
  const joiner = new PairingJoiner({
    ...shared,
    refusal: () => undefined,
    check: ignore,
    holdListener: async () => () => {},
    asker: async () => ({ self: infoOf(laptop, 'Laptop'), sign: laptop.sign }),
    offered: () => ({
      company: 'Acme',
      person: 'Ann',
      owner: 'Dana',
      joinsAs: 'ownPc' as const,
      leader: 'Ann',
      acceptedAt: 'Home',
      take: joined,
    }),
    find: async () => pcs.map((pc) => pc.found),
    post: async (address, message) =>
      between(await targetAt(address).handle(between(message, message), { address: '10.0.9.9' }), message),
  });
  return { target, joiner, joined, code, found, laptop, ...shared, first: pcs[0]! };
}

/** A stranger's request from there that is never revealed, unless it is turned away. It may name another device's key. */
async function ask({ target, code, found, log }: ReturnType<typeof meeting>, address: string, named = {}) {
  const stranger = testDevice(`dev_${randomBytes(8).toString('hex')}`);
  const pub = toBase64Url(stranger.publicKey);
  const info = { id: stranger.deviceId, name: 'S', kind: 'pc', pub, addresses: [], ...named };
  const caller = { address, isRelayed: address.startsWith('relay:') };
  const post = (_: string, message: JsonObject) => target.handle(message, caller);
  const exchange = await askTarget(found, { code }, info, { post, log }).catch(() => undefined);
  return exchange && { exchange, show: () => reveal(exchange, stranger.sign, post), caller };
}

/** The codes to compare that a stranger from there has seen. */
async function askAndWithdraw(home: ReturnType<typeof meeting>, address: string) {
  const { target } = home;
  const asked = await ask(home, address);
  const seen = await asked?.show().catch(() => undefined);
  if (!asked || !seen) return [];
  const { exchange, caller } = asked;
  const { session, key } = exchange;
  const cancel = { kind: 'remoteCancel', session, mac: mac(key, 'remote-cancel', [session]) };
  expect(await target.handle(cancel, caller)).toEqual({ ok: true });
  return [seen];
}

const other = { eph: toBase64Url(newEphemeral().publicKey), nonce: toBase64Url(new Uint8Array(16)) };

test('two people see the same digits, and the answer reaches who asked', async () => {
  const { target, joiner, joined, code } = meeting();
  const asked = await joiner.connect(code);
  const [request] = target.incoming();
  expect(request?.code).toBe(asked.code);
  target.decide(request?.id ?? '', true, { newPerson: { name: 'Ann' } }, '');
  await vi.waitFor(() =>
    expect(joiner.outgoing()).toMatchObject({ status: 'compare', code: asked.code, person: 'Ann' }),
  );
  expect(joined).not.toHaveBeenCalled();
  await joiner.confirm();
  await vi.waitFor(() => expect(joiner.outgoing()?.status).toBe('accepted'));
  expect(joined).toHaveBeenCalledOnce();
});

test('a member’s PC that answers first for the company is asked last once it was asked in vain', async () => {
  const { target, first, joiner, code } = meeting(undefined, ['dev_member0000']);
  await joiner.connect(code);
  expect(first.target.incoming()).toHaveLength(1);
  const again = await joiner.connect(code);
  expect(target.incoming()).toMatchObject([{ code: again.code }]);
});

test('members’ PCs on this network, and those that were asked in vain, hide none at the meeting server', async () => {
  const { first, found, code } = meeting(undefined, ['dev_member0000']);
  const answer = ({ proof, ...device }: typeof found, users: number[]) => {
    return { ...device, cert: proof, name: 'Home', fingerprint: '', users };
  };
  const ids = async (users: number[], refused?: string) => {
    const search = { lan: async () => [answer(first.found, users)], meeting: async () => [answer(found, [])] };
    return (await findByCode(code, search, ({ pub }) => pub === refused)).map(({ deviceId }) => deviceId);
  };
  expect(await ids([2])).toEqual(['dev_home000000', 'dev_member0000']);
  expect(await ids([1, 2])).toEqual(['dev_member0000']);
  expect(await ids([1, 2], first.found.pub)).toEqual(['dev_member0000', 'dev_home000000']);
});

test.each<[string, string, JsonObject]>([
  ['a key of its own to the one who asks', 'remote1', { eph: other.eph }],
  ['another number than it was bound to', 'remote2', { na: other.nonce }],
  ['another device', 'remote1', { device: { ...testInfo(), id: 'dev_other00000' } }],
])('whoever stands between them and gives %s is found out', async (_, kind, change) => {
  const { joiner, code } = meeting((heard, message) => (message.kind === kind ? { ...heard, ...change } : heard));
  await expect(joiner.connect(code)).rejects.toThrow(/could not prove its identity|different device answered/);
});

test.each<[string, (n: number) => string, number]>([
  ['one address', () => '10.0.0.1', 5],
  ['many addresses', (n) => `10.0.${n % 200}.${n}`, 20],
  ['networks all over the world', (n) => `${n >> 2}.0.0.${n}`, 41],
  ['many addresses of one IPv6 network', (n) => `2001:db8::${n.toString(16)}`, 5],
  ['a meeting server that invents its senders', (n) => `relay:${n}`, 10],
])('who reads the code to compare, withdraws and asks again from %s sees few', async (_, addressOf, most) => {
  const home = meeting();
  const codes: string[] = [];
  for (let n = 0; n < 100; n++) codes.push(...(await askAndWithdraw(home, addressOf(n))));
  expect(codes).toHaveLength(most);
});

test('strangers who have used up all room keep out no device that the person adds', async () => {
  const home = meeting();
  const fromFour = async () => {
    for (let n = 0; n < 40; n++) await askAndWithdraw(home, `10.0.0.${n % 4}`);
  };
  await fromFour();
  for (let n = 0; n < 10; n++) await expect(home.joiner.connect(home.code)).rejects.toThrow('Press “Add a device”');
  expect(home.target.isFull()).toBe(true);
  home.target.makeRoom();
  await fromFour();
  expect(await home.joiner.connect(home.code)).toMatchObject({ status: 'waiting' });
});

test('a crowd that takes all room again after each press keeps out neither other networks nor who has the place', async () => {
  const home = meeting();
  const { target, joiner, code } = home;
  const crowd = async (press: number) => {
    for (let n = 0; n < 30; n++) await (await ask(home, `10.0.${press}.${n}`))?.show().catch(() => undefined);
  };
  await crowd(1);
  expect(target.place).toBeUndefined();
  target.makeRoom();
  await crowd(2);
  await expect(joiner.connect(code)).rejects.toThrow('Press “Add a device”');
  expect(await (await ask(home, '192.168.0.7'))?.show()).toMatch(/^\d{4}$/);
  const typed = `${code} ${target.place}`;
  const asked = await joiner.connect(typed);
  expect(target.incoming().filter(({ hasPlace }) => hasPlace)).toMatchObject([{ code: asked.code }]);
  joiner.cancel();
  await expect(joiner.connect(typed)).rejects.toThrow('Press “Add a device”');
});

test('a device asks at the PC that keeps its place, or else at the next that does not turn it away', async () => {
  let isBusy = false;
  const busy = { ok: false, error: { code: 'rate_limited', message: 'Try again.', retryAfterMs: 20 } };
  const home = meeting((heard) => (isBusy && heard.ok ? busy : heard), ['dev_laptop1111']);
  home.target.makeRoom();
  await home.joiner.connect(`${home.code}${home.target.place}`);
  expect(home.target.incoming()).toMatchObject([{ hasPlace: true }]);
  home.joiner.cancel();
  await vi.waitFor(() => expect(home.target.incoming()).toEqual([]));

  for (let n = 0; n < 20; n++) await (await ask({ ...home, ...home.first }, `10.0.0.${n}`))?.show();
  isBusy = true;
  setTimeout(() => (isBusy = false), 10);
  const { code } = await home.joiner.connect(`${home.code}000000`);
  expect(home.target.incoming()).toMatchObject([{ code }]);
});

test('requests that strangers never reveal, or leave waiting, take no place of an honest device’s', async () => {
  const home = meeting();
  const laptop = { id: home.laptop.deviceId, pub: toBase64Url(home.laptop.publicKey) };
  for (let n = 0; n < 250; n++) await ask(home, `10.0.1.${n}`, n % 2 ? laptop : {});
  for (let n = 0; n < 10; n++) await (await ask(home, `10.0.0.${n}`))?.show();
  const { code } = await home.joiner.connect(home.code);
  expect(home.target.incoming()).toHaveLength(11);
  expect(home.target.incoming().at(-1)).toMatchObject({ code, deviceId: laptop.id });
});

test('a stranger who waits for one answer many times has only the last wait held', async () => {
  const home = meeting();
  const asked = await ask(home, '10.0.0.1');
  await asked?.show();
  if (!asked) throw new Error('turned away');
  const { session, key } = asked.exchange;
  const wait = () =>
    home.target.handle({ kind: 'remote3', session, mac: mac(key, 'remote-wait', [session]) }, asked.caller);
  const [first, last] = [wait(), wait()];
  expect(await first).toMatchObject({ status: 'pending' });
  home.target.closeAll();
  expect(await last).toMatchObject({ status: 'declined' });
});

test('the person sees that strangers at the meeting server keep others out, and lets the next one in', async () => {
  const home = meeting();
  const fromTwo = async () => {
    for (let n = 0; n < 20; n++) await ask(home, `relay:${n % 2}`);
  };
  await fromTwo();
  expect(await ask(home, 'relay:honest')).toBeUndefined();
  expect(home.target.isFull()).toBe(true);
  expect(home.changed).toHaveBeenCalled();
  home.target.makeRoom();
  await fromTwo();
  expect(await (await ask(home, 'relay:honest'))?.show()).toMatch(/^\d{4}$/);
});

test('an answer that was changed on its way is not taken', async () => {
  const { target, joiner, joined, code } = meeting((heard) => (heard.grant ? { ...heard, grant: other.eph } : heard));
  await joiner.connect(code);
  target.decide(target.incoming()[0]?.id ?? '', true, { newPerson: { name: 'Ann' } }, '');
  await vi.waitFor(() => expect(joiner.outgoing()).toMatchObject({ status: 'failed' }));
  expect(joined).not.toHaveBeenCalled();
});

test.each([
  [{ id: 'rr_1' }, 'a request id'],
  [{ user: 1, newPerson: { name: 'Ann' } }, 'one of user'],
  [{ personId: 'per_1' }, 'params.personId'],
  [{ newPerson: { name: 'Ann', owner: true } }, 'newPerson.owner'],
])('another PC cannot answer a request with %j', (given, refusal) => {
  const answer = { id: 'rr_0123456789abcdef', accept: true, name: '' };
  expect(readDecision(answer)).toMatchObject({ accept: true });
  expect(() => readDecision({ ...answer, ...given })).toThrow(refusal);
});

function testInfo() {
  return { name: 'Home', kind: 'pc', pub: toBase64Url(testDevice('').publicKey), addresses: [] };
}
