import type { Page } from 'playwright-core';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { approveStep, commitChecksOn } from '../../consent/approve-step.ts';
import { endCheckout, isPaidThere } from '../../consent/checkouts.ts';
import { payingLinkTo } from '../../consent/paying-links.ts';
import type { StepFacts } from '../../consent/step-facts.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { readLink } from '../reading/read-element.ts';
import { browserOfTurn } from '../sessions/whose-browser.ts';

/** Some pages pay at the address of a link. Opening it is asked about as the press would be. Throws the refusal. */
export async function approveAddress(context: ToolContext, address: string): Promise<void> {
  const { services } = context;
  const url = tryParseUrl(address)?.href;
  if (!url || !commitChecksOn(context)) return;
  const page = services.browsers.openPage(browserOfTurn(services, context));
  const find = async (): Promise<StepFacts | undefined> =>
    payingLinkTo(services.security, url) ?? (page && (await linkOn(page, url)));
  const link = await find();
  const isPaid = link && isPaidThere(context, link);
  endCheckout(context);
  if (!link) return;
  const shown = (text: string) => services.secrets.redact(text);
  const target = async () => {
    const found = await find();
    return found ? { ...found, isPaidThere: isPaid } : null;
  };
  await approveStep(context, { action: 'click' }, { target, shown, asks: '', isOutdated: () => false });
}

async function linkOn(page: Page, url: string): Promise<StepFacts | undefined> {
  const facts = await readLink(page, url).catch(() => null);
  return facts ? { ...facts, action: 'click' } : undefined;
}
