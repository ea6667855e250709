import type { Page } from 'playwright-core';
import { OstrelError } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { secretHandleIds } from '../../../common/secrets/secret-handles.ts';
import { tryParseUrl, urlHost } from '../../../common/web-hosts.ts';
import { approveStep, commitChecksOn } from '../../consent/approve-step.ts';
import { endCheckout, isPaidThere } from '../../consent/checkouts.ts';
import { payingLinkTo } from '../../consent/paying-links.ts';
import type { StepFacts } from '../../consent/step-facts.ts';
import { approveReceiver } from '../../security/secrets/tools/approve-receiver.ts';
import { useSecrets } from '../../security/secrets/tools/use-secrets.ts';
import { defineTool } from '../../tools/define-tool.ts';
import { passGate, verdictFor } from '../../tools/pipeline/pass-gate.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { Need } from '../../tools/tool-definition.ts';
import { reversibleEffect } from '../../tools/tool-effect.ts';
import { textResult } from '../../tools/tool-result.ts';
import { colleagueView } from '../../visibility/colleague-turn.ts';
import { needsOfOwnersPage } from '../person/check-tab-rights.ts';
import { openInChrome } from '../person/open-in-chrome.ts';
import { wheres } from '../places/browser-place.ts';
import { readLink } from '../reading/read-element.ts';
import { browserOfTurn, useOf } from '../sessions/whose-browser.ts';
import { checkPageUrl } from '../steps/page-url.ts';
import { closedPaneNote } from './closed-pane.ts';
import { needsOfShowing } from './show-to-others.ts';
import { tabReport } from './tab-report.ts';
import { ofBrowser, type PlaceChoice, readIn, tabField } from './tool-parts.ts';

export const openTool = defineTool({
  name: 'browser.open',
  description: 'Opens a web page and returns its snapshot with element refs. In my own browser I keep my logins.',
  direct: ['web'],
  onlyHere: ({ host }) =>
    host.sideBrowser &&
    "In chat (this chat's area) or global (the person's pane) the person sees it with their logins; chrome is the person's own Chrome, as a UI tree for computer.act.",
  fields: {
    url: is.text(4000).about('A stored link with a token works as secret://<id>.'),
    newTab: is.boolean.maybe().about('Else the current tab (in chat or global: my preview tab).'),
    ...tabField,
    where: is
      .oneOf([...wheres, 'chrome'])
      .maybe()
      .about('Default where I worked last here.'),
  },
  category: 'read',
  does: 'sends',
  ...ofBrowser,
  waitFor: 'page',
  needs: { gate: 'web', web: 'open', series: true, more: needsOfPlace, byOt: ['browser.navigate', 'side.open'] },
  refusedNow(_, { url }) {
    // What a handle stands for is known once it may be filled in.
    if (secretHandleIds(url).length === 0) checkPageUrl(url);
    return undefined;
  },
  describe: ({ url, where }) =>
    reversibleEffect(`Open ${url}${where === 'chrome' ? " in the person's own Chrome" : ''}`, urlHost(url)),
  async run({ url: given, newTab, tab, where }, context) {
    const place = where === 'chrome' ? " in the person's own Chrome" : '';
    context.status(`opening ${urlHost(given) || 'a page'}${place}`);
    const secrets = await useSecrets(context, [given]);
    const open = async (): Promise<{ text: string; structured: { url: string; tab?: string } }> => {
      const url = secrets.fill(given);
      await passFilledSite(context, given, urlHost(url));
      const host = tryParseUrl(checkPageUrl(url))?.hostname ?? '';
      for (const id of secretHandleIds(given)) await approveReceiver(context, id, host);
      await approveAddress(context, url);
      if (where === 'chrome') return openInChrome(context, url);
      const page = await readIn(context, { tab, where }, (browser) => browser.open({ url, newTab, tab }));
      // The owner was asked about this site.
      if (page.where === 'chat') context.services.paneShares.noteShown({ id: page.tab }, urlHost(url));
      return {
        text: tabReport(context, page, page.text, page.where ? closedPaneNote(context) : apartNote(context)),
        structured: { url: page.url, tab: page.tab },
      };
    };
    const { text, structured } = await open().catch((error: unknown) => {
      if (!(error instanceof OstrelError)) throw error;
      throw new OstrelError(error.code, secrets.mask(error.message), { details: error.details });
    });
    return { ...textResult(secrets.mask(text)), structured: { ...structured, url: secrets.mask(structured.url) } };
  },
});

/** Else it would take a site for one that has signed it out. */
function apartNote({ services, runId }: ToolContext): string | undefined {
  const view = colleagueView(services, runId);
  return view && `This is a browser apart, for ${view.names}: my own tabs and sign-ins are not in it.`;
}

function needsOfPlace(
  { url, tab, where }: { url: string; tab?: string; where?: PlaceChoice['where'] | 'chrome' },
  context: ToolContext,
): Need[] {
  if (where === 'chrome') return [{ capability: 'computer', app: 'chrome' }];
  const place = context.deviceId ? 'own' : context.services.personBrowser.whereOf(context, { tab, where });
  if (place === 'own') return [];
  const showing = place === 'chat' ? needsOfShowing(context, { url, where: place }) : [];
  return showing.length > 0 ? showing : needsOfOwnersPage(context);
}

/** Before it ran, the gate saw a handle in place of the site. Where that alone was asked about, it is not asked again. */
async function passFilledSite(context: ToolContext, given: string, site: string): Promise<void> {
  if (site === urlHost(given) || verdictFor(context, { capability: 'web', web: 'tab' }) !== 'open') return;
  const effect = { summary: `Open ${given} on ${site}` };
  const step = { name: 'browser.open', args: { url: given, site }, series: true, effect };
  await passGate(step, [{ capability: 'web', site }], context);
}

/** Some pages pay at the address of a link. Opening it is asked about as the press would be. Throws the refusal. */
async function approveAddress(context: ToolContext, address: string): Promise<void> {
  const { services } = context;
  const url = tryParseUrl(address)?.href;
  if (!url || !commitChecksOn(context)) return;
  const page = services.browsers.openPage(browserOfTurn(services, context), useOf(context));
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
