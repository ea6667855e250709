import type { ShownSite } from '../../../common/browser/shown-site.ts';
import { OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { isParamId } from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import { asNumber, asObject, asText, type JsonObject } from '../../../common/json.ts';
import type { Method, ParamsOf, Result } from '../../../common/methods/methods.ts';
import type { BrowserHolder } from '../../../common/records/live-view.ts';
import { callingAgentId, isAgentOrScript } from '../../../common/rpc.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { cleanLine, firstChars } from '../../../common/text/cut-text.ts';
import { viewAnswers } from '../../browser/live/view-answers.ts';
import { callPc } from '../../pane/shares/pane-calls.ts';
import { type ShownPage, siteShownTo } from '../../pane/shown-page.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { Services } from '../../services.ts';
import { knownMemberName } from '../../visibility/member-names.ts';

/** Somebody who watches or uses a browser on this PC. */
export interface Viewer {
  services: Services;
  signal: AbortSignal;
  /** Their pictures are paced and cut for themselves. */
  caller: string;
  /** In front of the app's own window, here or on another PC. */
  atWindow: boolean;
  /** An agent or a script, here or on another PC. */
  isAgent: boolean;
  /** Their `site` is the only one that they see and use. */
  hands: BrowserHolder;
}

type Asking = Pick<RpcContext, 'services' | 'scope' | 'signal'>;

export type Use<Name extends Method> = (params: ParamsOf<Name>, viewer: Viewer) => Result<Name> | Promise<Result<Name>>;

/** How a caller's name says on its way to another PC what stands behind it. */
const agentMark = 'agent:';
const seatMark = '@';

/** `seat`: the page at which a person sits. Fails for a colleague to whom the page isn't shown. */
export function viewerOf(context: Asking, page: ShownPage, seat?: string): Viewer {
  const { services, scope, signal } = context;
  const caller = callerOf(context);
  const device = 'deviceId' in scope && scope.deviceId ? scope.deviceId : services.sideTabs.deviceId;
  const person = scope.kind === 'person' ? scope.personId : humanId;
  const hands = handsOf(services, { person, site: requireShown(context, page) }, device, seat);
  return { services, signal, caller, atWindow: caller === 'owner', isAgent: isAgentOrScript(scope), hands };
}

function callerOf({ scope }: Pick<Asking, 'scope'>): string {
  if (scope.kind === 'device' || scope.kind === 'person') return scope.deviceId;
  return isAgentOrScript(scope) ? `${agentMark}${callingAgentId(scope) ?? 'script'}` : 'owner';
}

function requireShown(context: Pick<Asking, 'services' | 'scope'>, page: ShownPage): ShownSite {
  if (context.scope.kind !== 'person') return undefined;
  const site = siteShownTo(context.services, context.services.people.caller(context.scope).id, page);
  if (site !== null) return site;
  const [, agentId] = /^agent:(.*)$/s.exec(page.key) ?? [];
  if (agentId === undefined)
    throw new OstrelError('not_found', 'That tab is not shared with you.', { details: { tab: page.key } });
  throw new OstrelError('not_found', "That agent's browser is not shared with you.", { details: { agentId } });
}

function handsOf(
  services: Services,
  { person, site }: Pick<BrowserHolder, 'person' | 'site'>,
  device: string,
  window?: string,
): BrowserHolder {
  const name = knownMemberName(services, person) ?? (person === humanId ? 'The owner' : 'A colleague');
  const place = cleanLine(services.pcs.nameOf(device) ?? '');
  return {
    person,
    name,
    ...(place && { device: firstChars(place, 60) }),
    ...(window && { window }),
    ...(site !== undefined && { site }),
  };
}

/** The viewer behind a call of another PC, which says for whom it asks. Fails when the page isn't shared with them. */
export function viewerAt(
  services: Services,
  pc: string,
  { key, askedFor, via = 'owner' }: { key?: string; askedFor?: unknown; via?: unknown },
  signal: AbortSignal,
): Viewer {
  const { paneShares } = services;
  const person = key === undefined ? humanId : paneShares.requireShared(pc, key, askedFor);
  const site = key === undefined || person === humanId ? undefined : paneShares.siteOf(key);
  if (!isParamId(via)) {
    throwBadRequest('via must be a caller id.', { param: 'via' });
  }
  const [from = '', seat] = via.split(seatMark);
  const caller = [pc, ...(person === humanId ? [] : [person]), from].join('/');
  const hands = handsOf(services, { person, site }, pc, seat);
  return { services, signal, caller, atWindow: from === 'owner', isAgent: from.startsWith(agentMark), hands };
}

/** Lets them do it for as long as they may: it may have been taken back while they waited for a picture. */
export async function asViewer<Answer>(
  viewerNow: () => Viewer,
  use: (viewer: Viewer) => Answer | Promise<Answer>,
): Promise<Answer> {
  const answer = await use(viewerNow());
  viewerNow();
  return answer;
}

/** Asks the PC that has the browser, which decides for itself what a colleague may. `what` names it where no picture comes. */
export async function askOtherPc<Name extends keyof typeof viewAnswers>(
  name: Name,
  { key, pc }: { key?: string; pc: string },
  params: JsonObject,
  context: Asking,
  what: string,
): Promise<Result<Name>> {
  const { services, scope, signal } = context;
  const check = () => key !== undefined && requireShown(context, { key, pc });
  check();
  const caller = callerOf(context);
  const { seat, ...asked } = params;
  const request = {
    ...withSmallPictures(name, asked),
    via: seat === undefined ? caller : `${caller}${seatMark}${seat}`,
    ...(scope.kind === 'person' && { for: scope.personId }),
  };
  const answer = asObject(await callPc(services, pc, name, request, { signal }));
  check();
  if (name.endsWith('.pull') && asNumber(asObject(answer.state).at) === undefined) {
    throwUnavailable(`The other PC sent no picture of ${what}.`);
  }
  if (name.endsWith('.pullPart') && !asText(answer.data)) {
    throw new OstrelError('not_found', 'That picture is gone. Look again.');
  }
  return viewAnswers[name](answer);
}

/** What a link between PCs carries at once. */
export function withSmallPictures(name: string, params: JsonObject): JsonObject {
  if (!name.endsWith('.pull')) return params;
  return { ...params, maxBytes: Math.min(asNumber(params.maxBytes) ?? mebibyte, mebibyte) };
}
