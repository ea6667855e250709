import type { BrowserContext, Page } from 'playwright-core';
import type { HiddenValues } from '../../../common/browser/hidden-values.ts';
import { paymentHostPrefixes, paymentHosts } from '../../../common/browser/payment-hosts.ts';
import { pageScript } from '../../../common/in-page/page-script.ts';
import {
  isPageField,
  isSecretField,
  readSecretFields,
  type SecretFieldRules,
  watchSecretFields,
} from '../../../common/in-page/secret-fields.ts';
import { secretFieldLabelPattern } from '../../../common/secrets/secret-field-labels.ts';
import { evaluateInFrames } from '../reading/evaluate-in-frames.ts';

const reportName = '__otObserveHiddenFields';

const rules: SecretFieldRules = {
  labels: secretFieldLabelPattern.source,
  payment: paymentHosts,
  paymentPrefixes: paymentHostPrefixes,
};

const watcher = pageScript(watchSecretFields, reportName, isPageField, isSecretField, readSecretFields, rules);
const reader = pageScript(readSecretFields, isSecretField, rules);

/** Learns what is typed into secret fields of all pages, those already open among them. */
export async function observeSecretFields(context: BrowserContext, hidden: HiddenValues): Promise<void> {
  await context.exposeFunction(reportName, (values: unknown, typing: unknown) =>
    hidden.learn(Array.isArray(values) ? values : null, typing === true),
  );
  await context.addInitScript(watcher);
  const frames = context.pages().flatMap((page) => page.frames());
  await Promise.allSettled(frames.map((frame) => frame.evaluate(watcher)));
}

/** What stands in the page's secret fields now. */
export async function readHiddenFields(page: Page, hidden: HiddenValues): Promise<void> {
  for (const values of await evaluateInFrames<unknown>(page, reader)) {
    hidden.learn(Array.isArray(values) ? values : null);
  }
}
