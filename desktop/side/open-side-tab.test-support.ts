import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { onTestFinished } from 'vitest';
import { asObject, asText } from '../../common/json.ts';
import type { Point } from '../../common/pointer/timed-point.ts';
import { AgentMemory } from './agent-memory.ts';
import { OpenTab } from './guard/open-tab.ts';
import type { PageReport } from './page/side-page.ts';
import { realTabs } from './real-tabs.test-support.ts';
import type { PersonInput } from './session/person-input.ts';
import { SideTabSession } from './session/side-tab-session.ts';

/** A page of a real browser. "//other/…" in a page leads to another site, which has the same pages. */
export async function openSideTab(pages: Record<string, string>) {
  const server = createServer((request, response) => {
    const page = pages[(request.url ?? '').replace(/\?.*/, '')] ?? '';
    response.setHeader('content-type', 'text/html; charset=utf-8');
    response.end(page.replaceAll('//other/', `//localhost:${port}/`));
  });
  await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const { port } = server.address() as AddressInfo;

  const page = await realTabs().open();
  const heard: PersonInput[] = [];
  const tab = new SideTabSession('web-1', page, {
    onPerson: (_, input) => void heard.push(input),
    onPick() {},
  });
  const { cdp } = tab;
  const reports: PageReport[] = [];
  cdp.onAll('Runtime.bindingCalled', ({ payload }) => void reports.push(JSON.parse(asText(payload)) as PageReport));
  await cdp.ready();
  return {
    tab,
    /** As an agent has it to whom all sites are open. */
    open: await OpenTab.enter(tab, { agent: { id: 'ann', name: 'Ann' } }, new AgentMemory()),
    /** What the person did there, as far as the tab knows. */
    heard,
    /** The person's own hand, and whatever else speaks with the page. */
    devtools: page.devtools,
    cdp,
    /** What our script in the page told. */
    reports,
    load: (path: string) => page.load(`http://127.0.0.1:${port}${path}`),
    /** In the page's own world, as its scripts. */
    async evaluate(expression: string): Promise<unknown> {
      const { result } = await cdp.send('Runtime.evaluate', { expression, returnByValue: true, awaitPromise: true });
      return asObject(result).value;
    },
    async press(key: string) {
      await cdp.send('Input.dispatchKeyEvent', { type: 'keyDown', key, ...(key.length === 1 && { text: key }) });
      await cdp.send('Input.dispatchKeyEvent', { type: 'keyUp', key });
    },
    async click({ x, y }: Point) {
      for (const type of ['mouseMoved', 'mousePressed', 'mouseReleased']) {
        await cdp.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', buttons: 1, clickCount: 1 });
      }
    },
    /** Every fourth one of a picture: red, green, blue. */
    async pixels(base64: string): Promise<number[][]> {
      const read = async (data: string) => {
        const bytes = Uint8Array.from(atob(data), (letter) => letter.charCodeAt(0));
        const picture = await createImageBitmap(new Blob([bytes]));
        const pen = new OffscreenCanvas(picture.width, picture.height).getContext('2d');
        pen?.drawImage(picture, 0, 0);
        const { data: parts = [] } = pen?.getImageData(0, 0, picture.width, picture.height) ?? {};
        return Array.from({ length: parts.length / 16 }, (_, at) => [...parts.slice(16 * at, 16 * at + 3)]);
      };
      return cdp.callInWorld(read, base64);
    },
  };
}
