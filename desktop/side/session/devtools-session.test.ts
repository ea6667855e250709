import { expect, onTestFinished, test, vi } from 'vitest';
import { FakeWebTab } from '../../platform/fake/fake-web-tabs.ts';
import { DevtoolsSession } from './devtools-session.ts';

test('a page of a browser that takes a minute to start does not count as one that hangs', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const web = new FakeWebTab();
  const opening = new Promise<void>((resolve) => setTimeout(resolve, 60_000));
  web.opened = () => opening;
  web.devtools.answers.set('Page.enable', () => opening.then(() => ({})));
  const ready = expect(new DevtoolsSession(web).ready()).resolves.toBeUndefined();
  await vi.advanceTimersByTimeAsync(61_000);
  await ready;
});
