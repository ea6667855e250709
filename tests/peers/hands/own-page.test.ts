import { expect, test } from 'vitest';
import type { UiNode } from '../../../common/desktop/ui-node.ts';
import { findChromium } from '../../../scripts/find-chromium.ts';
import { signInAddress } from '../../page/browser.ts';
import { launchSetUpRuntime } from '../../page/chat-page.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { playHands } from './play-hands.ts';

const refused = { code: 'forbidden', message: expect.stringContaining("Tamsel's own page") };

test("no agent operates the app's page in the person's browser, and the browser's other pages stay open to it", async () => {
  const { start, hands, windowOf, element, act, quiet } = await playHands();
  const runtime = await launchSetUpRuntime();
  const profile = tempFolder();
  const browse = (address: string) =>
    start(
      findChromium() ?? 'chromium',
      '--no-sandbox',
      '--no-first-run',
      '--password-store=basic',
      '--force-renderer-accessibility',
      `--user-data-dir=${profile}`,
      address,
    );
  browse(signInAddress(runtime, '/settings/security'));
  const window = await windowOf('Tamsel');
  const isMode = ({ role, name }: UiNode) => role === 'radiobutton' && name === 'Secure';
  await expect.poll(() => element(window, isMode).catch(() => undefined)).toBeDefined();
  await quiet();
  const mode = await element(window, isMode);
  const [x = 0, y = 0] = mode.rect ?? [];
  expect((await hands.call('windows', {})).find(({ hwnd }) => hwnd === window)).toMatchObject({ app: true });

  await expect(hands.call('click', { x: x + 5, y: y + 5 })).rejects.toMatchObject(refused);
  await expect(hands.call('key', { vks: [13] })).rejects.toMatchObject(refused);
  await expect(hands.call('type', { text: ' ' })).rejects.toMatchObject(refused);
  for (const action of ['click', 'invoke', 'toggle', 'select'] as const)
    await expect(act(window, mode, action)).rejects.toMatchObject(refused);

  browse('data:text/html,<title>News</title><button onclick="document.title=`Read`">Read</button>');
  await windowOf('News');
  // Its tab lies behind now.
  await expect(act(window, mode, 'invoke')).rejects.toMatchObject(refused);
  await act(window, await element(window, ({ role, name }) => role === 'button' && name === 'Read'), 'invoke');
  await windowOf('Read');
});
