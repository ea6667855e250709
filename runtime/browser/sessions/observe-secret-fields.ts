import type { BrowserContext } from 'playwright-core';
import type { HiddenBySite } from '../../../common/browser/hidden-by-site.ts';
import { pageScript } from '../../../common/in-page/page-script.ts';
import { readSecretFields, secretFieldParts, watchSecretFields } from '../../../common/in-page/secret-fields.ts';
import { addressOf } from '../reading/frame-path.ts';

const reportName = '__otObserveHiddenFields';

const watcher = pageScript(watchSecretFields, reportName, readSecretFields, secretFieldParts);

/** Learns what is typed into secret fields of all pages, those already open among them. */
export async function observeSecretFields(context: BrowserContext, hidden: HiddenBySite): Promise<void> {
  await context.exposeBinding(reportName, ({ frame }, values: unknown, typing: unknown) =>
    hidden.learn(Array.isArray(values) ? values : [], addressOf(frame), typing === true),
  );
  await context.addInitScript(watcher);
  const frames = context.pages().flatMap((page) => page.frames());
  await Promise.allSettled(frames.map((frame) => frame.evaluate(watcher)));
}
