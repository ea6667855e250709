import { OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import { asNumber, asObject, asText, type JsonObject } from '../../../common/json.ts';
import type { Method, ParamsOf, Result } from '../../../common/methods/methods.ts';
import type { BrowserHolder } from '../../../common/records/live-view.ts';
import { callingAgentId, isAgentOrScript } from '../../../common/rpc.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { cleanLine, firstChars } from '../../../common/text/cut-text.ts';
import { knownMemberName } from '../../org/member-names.ts';
import { callPc } from '../../pane/shares/pane-calls.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { Services } from '../../services.ts';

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
  hands: BrowserHolder;
}

type Asking = Pick<RpcContext, 'services' | 'scope' | 'signal'>;

export type Use<Name extends Method> = (params: ParamsOf<Name>, viewer: Viewer) => Result<Name> | Promise<Result<Name>>;

/** How a caller's name says on its way to another PC what stands behind it. */
const agentMark = 'agent:';
const seatMark = '@';

/** `seat`: the page at which a person sits. */
export function viewerOf({ services, scope, signal }: Asking, seat?: string): Viewer {
  const caller =
    scope.kind === 'device' || scope.kind === 'person'
      ? scope.deviceId
      : isAgentOrScript(scope)
        ? `${agentMark}${callingAgentId(scope) ?? 'script'}`
        : 'owner';
  const device = 'deviceId' in scope && scope.deviceId ? scope.deviceId : services.sideTabs.deviceId;
  const hands = handsOf(services, scope.kind === 'person' ? scope.personId : humanId, device, seat);
  return { services, signal, caller, atWindow: caller === 'owner', isAgent: isAgentOrScript(scope), hands };
}

function handsOf(services: Services, person: string, device: string, window?: string): BrowserHolder {
  const name = knownMemberName(services, person) ?? (person === humanId ? 'The owner' : 'A colleague');
  const place = cleanLine(services.pcs.store.get(device)?.name ?? '');
  return { person, name, ...(place && { device: firstChars(place, 60) }), ...(window && { window }) };
}

/** The viewer behind a call of another PC, which asks for `person`. */
export function viewerAt(
  services: Services,
  pc: string,
  { person = humanId, via = 'owner' }: { person?: string; via?: unknown },
  signal: AbortSignal,
): Viewer {
  if (typeof via !== 'string' || !/^[\w.:@-]{1,128}$/.test(via)) {
    throwBadRequest('via must be a caller id.', { param: 'via' });
  }
  const [from = '', seat] = via.split(seatMark);
  const caller = [pc, ...(person === humanId ? [] : [person]), from].join('/');
  const hands = handsOf(services, person, pc, seat);
  return { services, signal, caller, atWindow: from === 'owner', isAgent: from.startsWith(agentMark), hands };
}

/** Asks the PC that has the browser. `what` names it where no picture comes. */
export async function askOtherPc<Name extends Method>(
  name: Name,
  pc: string,
  params: JsonObject,
  context: Asking,
  what: string,
): Promise<Result<Name>> {
  const { services, scope, signal } = context;
  const { caller } = viewerOf(context);
  const { seat, ...asked } = params;
  const request = {
    ...withSmallPictures(name, asked),
    via: seat === undefined ? caller : `${caller}${seatMark}${seat}`,
    ...(scope.kind === 'person' && { for: scope.personId }),
  };
  const answer = asObject(await callPc(services, pc, name, request, { signal }));
  if (name.endsWith('.pull') && asNumber(asObject(answer.state).at) === undefined) {
    throwUnavailable(`The other PC sent no picture of ${what}.`);
  }
  if (name.endsWith('.pullPart') && !asText(answer.data)) {
    throw new OstrelError('not_found', 'That picture is gone. Look again.');
  }
  return answer as Result<Name>;
}

/** What a link between PCs carries at once. */
export function withSmallPictures(name: string, params: JsonObject): JsonObject {
  if (!name.endsWith('.pull')) return params;
  return { ...params, maxBytes: Math.min(asNumber(params.maxBytes) ?? mebibyte, mebibyte) };
}
