import { expect, test } from 'vitest';
import { FakeWebTab } from '../platform/fake/fake-web-tabs.ts';
import { SideTabs } from './side-tabs.ts';

test('a page that comes back after a crash hears of the person again, before any agent looks at it', async () => {
  const tabs = new SideTabs(
    () => undefined,
    { onPerson() {}, onPick() {} },
    () => {},
  );
  const web = new FakeWebTab();
  const told = () => web.devtools.asked('Page.addScriptToEvaluateOnNewDocument').length;
  tabs.follow('web-1', web);
  await expect.poll(told).toBe(1);
  web.move({ gone: 'crashed' }, 'gone');
  await web.load('https://example.com/');
  await web.load('https://example.com/next');
  await expect.poll(told).toBe(2);
  expect(tabs.all).toHaveLength(1);
});
