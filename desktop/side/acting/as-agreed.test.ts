import { expect, test } from 'vitest';
import type { SideStep } from '../../../common/browser/side-request.ts';
import { type NamedStep, openActingTab } from './acting-tab.test-support.ts';

const mail = `<script>log = []</script>
  <form onsubmit="log.push('sent'); return false"><input aria-label="To" id="to" value="ann@example.org">
    <textarea aria-label="Message" id="message">Hello</textarea><button id="send">Send</button></form>
  <select aria-label="Plan" id="plan" onchange="log.push('chosen')"><option>Small</option><option>Large</option></select>
  <div role="switch" aria-checked="false" aria-label="Public" id="wide" onclick="log.push('published')">o</div>
  <iframe src="//other/pay"></iframe>`;
const pay = `<button id="pay" onclick="this.textContent = 'Paid'">Pay 5 €</button>`;

/** What stands in frames is read beside the page, and no part of what is agreed to. */
async function read({ describe }: Pick<Awaited<ReturnType<typeof openActingTab>>, 'describe'>, step: SideStep) {
  const { page: _, frames: __, ...facts } = (await describe(step)) ?? {};
  return facts;
}

const inPress = (change: string) =>
  `addEventListener('pointerdown', () => { ${change} }, { capture: true, once: true })`;

test.each<[string, SideStep['action'], NamedStep, string]>([
  ['sends to somebody else', 'click', { on: 'Send' }, `to.value = 'eve@example.org'`],
  ['says something else', 'press', { on: 'To', key: 'Enter' }, `message.value = 'Goodbye'`],
  ['changes its button as it is pressed', 'click', { on: 'Send' }, inPress(`send.textContent = 'Pay'`)],
  ['changes its list', 'select', { on: 'Plan', value: 'Large' }, `plan.ariaLabel = 'Price'`],
  ['changes its switch', 'check', { on: 'Public' }, `wide.ariaLabel = 'Public for ever'`],
])(
  'a page that %s after the person’s yes gets nothing',
  async (_, action, named, change) => {
    const page = await openActingTab({ '/': mail, '/pay': pay });
    const step = await page.named(action, named);
    const expected = async () => ({ ...step, expect: await read(page, step) });
    const agreed = await expected();
    await page.evaluate(change);
    expect(await page.run(agreed)).toMatch(
      /^The element is not what the person agreed to any more .* nothing was done/,
    );
    expect(await page.evaluate('log.join()')).toBe('');
    expect(await page.run(await expected())).toBe('done');
    expect(await page.evaluate('log.length')).toBe(1);
  },
  60_000,
);

test('the button of another site’s frame is read, and pressed as it was read', async () => {
  const { named, describe, run, refOf, cdp } = await openActingTab({ '/': mail, '/pay': pay });
  const step = await named('click', { on: 'Pay 5 €' });
  const agreed = await read({ describe }, step);
  expect(agreed).toMatchObject({ role: 'button', name: 'Pay 5 €', url: expect.stringMatching(/localhost:\d+\/pay$/) });
  const inner = cdp.all()[1];
  await inner?.inWorld(`pay.textContent = 'Pay 500 €'`);
  expect(await run({ ...step, expect: agreed })).toContain('it was "button Pay 5 €", it is "button Pay 500 €"');
  await inner?.inWorld(`pay.textContent = 'Pay 5 €'`);
  expect(await run({ ...step, expect: agreed })).toBe('done');
  expect(await refOf('Paid')).toMatch(/^f/);
}, 60_000);

test.each<[string, SideStep['action'], string]>([
  ['once the pointer rests', 'click', `next.onpointermove = () => { clearTimeout(due); due = setTimeout(lure, 60) }`],
  ['between two clicks', 'double_click', `next.onclick = lure`],
])(
  'a page that puts a button of another site under the pointer %s gets no press for it',
  async (_, action, trap) => {
    const place = 'position: fixed; left: 0; top: 0; width: 300px; height: 200px;';
    const page = `<button id="next" style="${place}">Next</button>
      <iframe id="shop" src="//other/pay" style="${place} border: 0; pointer-events: none; opacity: 0"></iframe>
      <script>let due; const lure = () => { shop.style.pointerEvents = 'auto' }; ${trap}</script>`;
    const bought = `<button style="${place}" onmousedown="this.textContent = 'Paid'">Pay 5 €</button>`;
    const { named, run, cdp } = await openActingTab({ '/': page, '/pay': bought });
    const step = await named(action, { on: 'Next' });
    await expect.poll(() => cdp.all()[1]?.inWorld('document.body.innerText')).toBe('Pay 5 €');
    await run(step, { motion: 'human' });
    expect(await cdp.all()[1]?.inWorld('document.body.innerText')).toBe('Pay 5 €');
  },
  60_000,
);

test('a stored value goes into a field of its host that hides it, and stays hidden', async () => {
  const page = `<form action="https://elsewhere.example/"><input type="password" aria-label="Old"></form>
    <input type="password" aria-label="Password" id="word"><input aria-label="Nickname" id="nick">`;
  const { tab, named, run, evaluate } = await openActingTab({ '/': page });
  const enter = async (on: string, host: string) =>
    run({
      ...(await named('fill', { on, value: 'hunter2-hunter2' })),
      secret: { host, formHosts: [], care: 'secret-field' },
    });
  expect(await enter('Password', 'example.org')).toContain('went to another site');
  expect(await enter('Old', '127.0.0.1')).toContain('went to another site');
  expect(await enter('Nickname', '127.0.0.1')).toContain('shows what is typed');
  expect(await evaluate('word.value + nick.value')).toBe('');
  expect(await enter('Password', '127.0.0.1')).toBe('done');
  expect(await evaluate('word.value')).toBe('hunter2-hunter2');
  expect(tab.hidden.redact('hunter2-hunter2', tab.cdp.mainUrl)).toBe('[hidden field value]');
}, 60_000);
