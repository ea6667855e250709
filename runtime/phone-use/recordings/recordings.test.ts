import { expect, test } from 'vitest';
import { withPhoneApp } from '../phone-use.test-support.ts';

const [side, top] = [200, 1200];
const boxOf = (at: number, down = 0) => {
  const [x, y] = [100 + (at % 3) * 300, top + Math.floor(at / 3) * 250 + down];
  return [x, y, x + side, y + side] as [number, number, number, number];
};

/** A keypad of nine keys, moved down by some pixels. */
const keypad = (labels = '123456789', down = 0) =>
  [...labels].map((text, at) => ({ cls: 'Button', text, clickable: true, bounds: boxOf(at, down) }));

const recorded = {
  screen: { width: 1080, height: 2400, w: 1080, h: 2400, rotation: 0 },
  pkg: 'com.example.chat',
  elements: [4, 7].map((at) => ({ b: boxOf(at), cls: 'Button', label: String(at + 1) })),
  strokes: [4, 7].map((at, index) => {
    const [x, y] = boxOf(at);
    return { t: index * 20_000, d: 80, p: [x + 100, y + 100, 0, index] };
  }),
  clickables: [...'123456789'].map((_, at) => boxOf(at)),
  changed: true,
};

async function withPin() {
  const work = await withPhoneApp({ mode: 'trust' });
  const { call, phone, services } = work;
  phone.elements = keypad();
  phone.answers.record = () => recorded;
  const made = await call('phone.record_input', { name: 'Bank PIN', description: 'The PIN pad of the bank app' });
  const { secret = '' } = made.structured as { secret?: string };
  const gestures: { strokes: { t: number; points: number[] }[] }[] = [];
  phone.answers.gesture = (args: (typeof gestures)[number]) => {
    gestures.push(args);
    phone.front = 'com.example.bank.home';
    return {};
  };
  const enter = () => {
    phone.front = 'com.example.chat';
    return call('phone.enter_input', { secret });
  };
  const log = () => services.secrets.inputLog(secret.replace('secret://', ''));
  return { ...work, made, secret, gestures, enter, log };
}

test('a PIN that the person recorded is entered where its keys are now, and read by nobody', async () => {
  const { made, call, phone, gestures, enter, log, secret } = await withPin();
  expect(made.text).toContain('9 clickable areas at record time');
  expect(made.text).toContain('9 of them the same size, in 3 columns × 3 rows');
  phone.elements = keypad('123456789', 30);
  expect((await enter()).text).toMatch(/^Entered secret:\/\/\S+ once\. The screen changed.* shifted a little/);
  const points = [4, 7].map((at) =>
    boxOf(at, 30)
      .slice(0, 2)
      .map((edge) => edge + 100),
  );
  expect(gestures[0]?.strokes.map(({ t, points: given }) => [t, given])).toEqual([
    [0, points[0]],
    [1580, points[1]],
  ]);
  expect((await log()).entries.map(({ result }) => result)).toEqual(['recorded', 'entered once; the screen changed']);
  expect((await call('phone.type', { text: secret })).text).toContain('never typed or sent as text');
  const kept = JSON.stringify(call.items());
  for (const trace of ['"p":', 'strokes', 'fingerprint']) expect(kept).not.toContain(trace);
});

test('a PIN under an amount pays, and is asked about', async () => {
  const { services, phone, enter, gestures } = await withPin();
  services.settings.update({ security: { money: 'ask' } });
  const amount = { cls: 'TextView', text: 'To DE89 3704 0044 0532 0130 00: 50.00 €', bounds: [0, 100, 1000, 200] };
  phone.elements = [...keypad(), amount as never];
  const refused = enter();
  await expect.poll(() => services.security.requests()).toHaveLength(1);
  const [{ id, summary } = { id: '', summary: '' }] = services.security.requests();
  expect(summary).toContain('would pay or order');
  services.security.answer(id, 'decline');
  expect((await refused).isError).toBe(true);
  expect(gestures).toEqual([]);
});

test('a keypad that shuffles its keys is not touched', async () => {
  const { phone, enter, gestures } = await withPin();
  for (const [elements, why] of [
    [keypad('987654321'), 'The buttons carry other labels'],
    [keypad().slice(0, 5), 'does not look like it did'],
    [[], 'does not look like it did'],
  ] as const) {
    phone.elements = elements as never;
    const refused = await enter();
    expect(refused.text).toContain(why);
    expect(refused.text).toMatch(/Nothing was touched\.$/);
  }
  expect(gestures).toEqual([]);
});

test('after a try that seemed to fail, the person is asked on the phone', async () => {
  const { phone, enter, log } = await withPin();
  let tries = 0;
  phone.answers.gesture = () => {
    tries++;
    return {};
  };
  expect((await enter()).text).toContain('it probably did not work');
  phone.answers.say = () => ({ answer: 'no' });
  expect((await enter()).text).toContain('the person did not OK another try');
  expect([tries, (await log()).status]).toEqual([1, 'check']);
  phone.answers.say = () => ({ answer: 'yes' });
  phone.answers.gesture = () => {
    throw { code: 'unavailable', message: 'The link dropped.' };
  };
  expect((await enter()).text).toContain('Part of it may have reached the screen');
  expect((await log()).status).toBe('check');
});
