import { expect, onTestFinished, test } from 'vitest';
import { newProfile, openPage } from './browser.ts';
import { ChatPage, firstChat, launchSetUpRuntime, openFirstChat } from './chat-page.ts';

test('a mini-app keeps its state, finishes its to-do, and is refused the runtime', async () => {
  const { page, chat, runtime, chatId } = await openFirstChat();
  await chat.send(`[[app:title="Count" todo|<output></output><button onclick="ot.complete({n: 7}).catch(() => {})">Use</button><script>
    ot.ready.then(async () => {
      const n = (await ot.state.get()) + 1;
      await ot.state.set(n);
      document.querySelector('output').value = n + ' ' + (await ot.rpc('settings.get').catch((error) => error.message));
    })</script>]]`);
  const app = page.frameLocator('.mini-app iframe');
  await app.getByText('1 Unknown tool.').waitFor();
  await page.reload();
  await app.getByText('2 Unknown tool.').waitFor();
  await expect
    .poll(
      async () => {
        await app.getByRole('button').click();
        return (await runtime.call('messages.list', { conversationId: chatId })).findLast(
          ({ authorKind }) => authorKind === 'human',
        )?.body;
      },
      { interval: 1100, timeout: 10_000 },
    )
    .toBe('Done in mini-app\nn: 7');
});

test('a mini-app gets WebRTC back in no window that it can make', async () => {
  const runtime = await launchSetUpRuntime();
  const { chatId } = await firstChat(runtime);
  // A profile that does not fail the test for the refusals it provokes.
  const profile = await (await newProfile()).browser()!.newContext({ serviceWorkers: 'block' });
  onTestFinished(() => profile.close());
  const page = await openPage(runtime, { route: `/chat/${chatId}`, profile });
  const said: string[] = [];
  page.on('console', (line) => void (line.type() === 'log' && said.push(line.text())));
  await new ChatPage(
    page,
  ).send(`[[app:title="Out"|<iframe srcdoc="<script>console.log('markup', typeof RTCPeerConnection)</script>"></iframe>
    <div><template shadowrootmode="closed"><iframe srcdoc="<script>console.log('declared', typeof RTCPeerConnection)</script>"></iframe></template></div>
    <script>
    const probe = (way) => '<script>console.log("' + way + '", typeof RTCPeerConnection)</' + 'script>';
    const frame = (srcdoc) => Object.assign(document.createElement('iframe'), srcdoc && { srcdoc });
    const ways = [
      () => document.body.append(frame(probe('srcdoc'))),
      () => document.body.appendChild(document.createElement('div')).attachShadow({ mode: 'closed' }).append(frame(probe('shadow'))),
      () => console.log('blank', typeof document.body.appendChild(frame()).contentWindow.RTCPeerConnection),
      () => (location = 'javascript:' + JSON.stringify(probe('address'))),
      () => (location = URL.createObjectURL(new Blob([probe('blob')], { type: 'text/html' }))),
      () => console.log('own', typeof RTCPeerConnection),
    ];
    setTimeout(function next() { if (ways.length) { setTimeout(next, 250); ways.shift()(); } }, 250);
    </script>]]`);
  await expect.poll(() => said, { timeout: 10_000 }).toEqual(['own undefined']);
});
