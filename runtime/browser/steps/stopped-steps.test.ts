import { expect, onTestFinished, test } from 'vitest';
import type { JsonObject } from '../../../common/json.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { webSites } from '../browser.test-support.ts';

const told = `fetch('/told')`;
const pages: Record<string, string> = {
  // The driver scrolls to the button, and waits until nothing lies over it.
  '/covered': `<body onscroll="fetch('/begun')"><div style="height: 3000px"></div> <button onclick="${told}">Send</button>
    <p style="position: fixed; inset: 0; margin: 0">Wait</p> <script>setTimeout(() => document.querySelector('p').remove(), 3000)</script>`,
  '/typed': `<textarea oninput="value.length === 20 && fetch('/begun'); value.length > 100 && ${told}"></textarea>`,
};
test.each<[string, JsonObject]>([
  ['/covered', { action: 'click', role: 'button', name: 'Send' }],
  ['/typed', { action: 'type', css: 'textarea', value: 'All of our prices. '.repeat(20) }],
])(
  '%s: the person’s Stop ends what the browser has begun',
  async (path, step) => {
    const { services, mara, chat } = await testCompany();
    onTestFinished(() => services.browsers.close());
    const { at, hits } = await webSites((asked) => pages[asked]);
    const call = toolsOf(services, mara, { conversationId: chat([mara]) });
    await call('browser.open', { url: at('1', path) });
    const acting = call('browser.act', step);
    await expect.poll(() => hits.join(), { timeout: 15_000 }).toContain('begun');
    call.stop();
    expect((await acting).isError).toBe(true);
    expect(hits.join()).not.toContain('told');
  },
  60_000,
);
