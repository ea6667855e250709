import { expect, test } from 'vitest';
import { openSideTab } from '../open-side-tab.test-support.ts';
import { evaluateExpression } from './evaluate-expression.ts';
import { pageText } from './page-text.ts';
import { responseBody } from './response-body.ts';
import { takePicture } from './take-picture.ts';
import { takeSnapshot } from './take-snapshot.ts';

/** Whatever is secret has this colour. */
const red = '<style>input, [contenteditable], .copy { background: red; color: red; border: 0 }</style>';

const bank = `${red}<title>Bank</title>
  <input id=typed type=password> <button onclick="typed.type = 'text'">Show password</button> <span class=copy id=copy></span>
  <input aria-label="Your name" style="-webkit-text-security: disc" value="secret-dots-1">
  <div contenteditable id=pin>secret-written-2</div>
  <h2>Ends <input name=cardExpDateField value="12/2031"></h2>
  <div id=open></div> <div id=closed></div> <iframe id=blank></iframe>
  <iframe sandbox=allow-scripts srcdoc="${red}<input type=password value=secret-sandbox-3>"></iframe>
  <iframe src=/frame></iframe> <iframe src=//other/frame></iframe>
  <script>
    open = document.querySelector('#open');
    open.attachShadow({ mode: 'open' }).innerHTML = '${red}<input type=password value=secret-open-4>';
    document.querySelector('#closed').attachShadow({ mode: 'closed' }).innerHTML =
      '${red}<input name=cardnumber value="4242 4242 4242 4242"><input type=password value=secret-closed-5>';
    blank.contentDocument.write('${red}<input type=password value=secret-blank-6>');
    blank.contentDocument.close();
    typed.oninput = () => {
      const { value } = typed;
      document.title = copy.textContent = 'You wrote ' + value;
      history.replaceState(0, '', '/of?name=' + encodeURIComponent(value));
      console.log('typed', value);
      fetch('/echo?' + value, { method: 'POST', body: value });
    };
  </script>`;

test('what stands in secret fields leaves the page in no text and in no picture', async () => {
  const { tab, open, cdp, load, evaluate, press, pixels } = await openSideTab({
    '/': bank,
    '/frame': '<p>Around</p> <iframe src=/inner></iframe>',
    '/inner': `${red}<input type=password value=secret-inner-7>`,
    '/welcome': `${red}<p>Your password is <span class=copy>correct horse/9</span>, your PIN <span class=copy>of the vault</span>`,
    '/echo': '{"password": "another-8", "said": "correct horse/9"}',
  });
  const logs = [tab.console, tab.network] as const;
  await load('/');
  await evaluate('typed.focus()');
  for (const key of 'correct horse/9') await press(key);
  await evaluate('document.querySelector("button").click()');
  await expect.poll(() => cdp.all().length).toBeGreaterThanOrEqual(3);

  const { snapshot, look } = await takeSnapshot(open);
  expect(snapshot.lines.filter((line) => line.includes('[hidden]')).length).toBeGreaterThanOrEqual(9);
  const requests = () => logs[1].text({ pattern: 'echo' }, open.view);
  // The browser gives an answer's body once it has come whole, and from then on the list tells how long it took.
  await expect.poll(requests).toMatch(/ ms http.*\[id=[\d.]+\]$/);
  const [, request = ''] = /id=([\d.]+)\]$/.exec(requests()) ?? [];
  const texts = [
    ...snapshot.lines,
    JSON.stringify(look),
    await pageText(open),
    ...logs.map((log) => log.text({}, open.view)),
    logs[1].detail(request, await responseBody(cdp, request), open.view),
  ].join('\n');
  expect(texts).toContain('[log]');
  expect(texts).toContain('"said": "[hidden field value]"');
  expect(texts).not.toMatch(/secret-|another-8|4242|12.2031|horse|corr/);
  await expect(evaluateExpression(open, '[...typed.value].reverse()')).rejects.toThrow('no script runs here');

  const isRed = ([r = 0, g = 0]: number[]) => r > 150 && g < 100;
  for (const path of ['', '/welcome']) {
    if (path) await load(path);
    const { image, text } = await takePicture(open, { masked: ['of the vault'] });
    expect(text).toContain('Black areas cover');
    const { data } = await cdp.send('Page.captureScreenshot');
    expect((await pixels(String(data))).some(isRed)).toBe(true);
    expect((await pixels(image.data)).filter(isRed)).toEqual([]);
  }
}, 120_000);

test('a picture waits for no field that keeps moving, and for no frame that hangs', async () => {
  const { open, load } = await openSideTab({
    '/moving': `<input type=password id=field style="position: absolute">
      <script>(function move(at) {
        field.style.left = at + 'px';
        requestAnimationFrame(() => move(300 - at));
      })(0)</script>`,
    '/': '<p>Here</p> <iframe src=//other/hanging></iframe>',
    '/hanging': '<script>onload = () => setTimeout(() => { for (;;); })</script>',
  });
  await load('/moving');
  await expect(takePicture(open)).rejects.toThrow('its fields kept moving');
  await load('/');
  expect((await takePicture(open)).text).toContain('frames that hold one or cannot be checked');
  expect((await takeSnapshot(open)).snapshot.lines).toEqual([
    expect.stringContaining('Here'),
    expect.stringContaining('iframe'),
  ]);
}, 60_000);
