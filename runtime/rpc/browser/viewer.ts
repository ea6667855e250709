import { OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import { asNumber, asObject, asText, type JsonObject } from '../../../common/json.ts';
import type { Method, ParamsOf, Result } from '../../../common/methods/methods.ts';
import { mebibyte } from '../../../common/sizes.ts';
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
}

type Asking = Pick<RpcContext, 'services' | 'scope' | 'signal'>;

export type Use<Name extends Method> = (params: ParamsOf<Name>, viewer: Viewer) => Result<Name> | Promise<Result<Name>>;

export function viewerOf({ services, scope, signal }: Asking): Viewer {
  const caller = scope.kind === 'device' || scope.kind === 'person' ? scope.deviceId : 'owner';
  return { services, signal, caller, atWindow: caller === 'owner' };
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
  const caller = [pc, ...(person === humanId ? [] : [person]), via].join('/');
  return { services, signal, caller, atWindow: via === 'owner' };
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
  const request = {
    ...withSmallPictures(name, params),
    via: caller,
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
