import { OstrelError } from '../../../common/errors.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { pointerMethods } from '../../../common/methods/pointers.ts';
import { parseSurface, type Surface } from '../../../common/pointer/surface.ts';
import type { PointerActor, PointerTarget } from '../../../common/records/pointer.ts';
import { isOwnWindowOrDevice } from '../../../common/rpc.ts';
import { seesAgentTab } from '../../pane/shown-page.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import { colleagueChatAccess } from '../../visibility/chat-access.ts';
import { knownMemberName } from '../../visibility/member-names.ts';
import { type Handler, registrar } from '../registrar.ts';

const pointHere: Handler<'pointers.point'> = ({ surface, x, y, target, action }, context) => {
  const { name, place } = readSurface(surface);
  const named = target && readTarget(target);
  const actor = actorOf(context, place);
  const kept = context.services.pointers.pointOften({ surface: name, actor, x, y, target: named, action });
  return { ok: true, kept };
};

const listPointers: Handler<'pointers.list'> = ({ surface }, context) => {
  const { name, place } = readSurface(surface);
  const { scope, services } = context;
  const watches =
    scope.kind === 'person' &&
    place.kind === 'agent' &&
    seesAgentTab(services, scope.personId, { agentId: place.id, tab: place.tab });
  if (!watches) actorOf(context, place);
  return { surface: name, points: context.services.pointers.on(name) };
};

export const registerPointersRpc = registrar(pointerMethods, {
  'pointers.point': { agent: 'open', secure: true, run: pointHere, forColleague: pointHere },
  'pointers.list': { agent: 'open', secure: true, run: listPointers, forColleague: listPointers },
});

function readSurface(given: unknown): { name: string; place: Surface } {
  const name = typeof given === 'string' && given.length <= 200 ? given : '';
  const place =
    parseSurface(name) ??
    rejectParam('surface', 'a surface like chat:<chatId>/<tab>, agent:<agentId>/<tab>, side:<tab> or screen:local');
  return { name, place };
}

/** Colleagues point only where their chat is. */
function actorOf({ scope, services }: RpcContext, { kind, id }: Surface): PointerActor {
  if (scope.kind === 'person') {
    if (kind !== 'chat' || !colleagueChatAccess(services.db, scope.personId, id)) {
      throw new OstrelError('forbidden', 'You can point only in the browsers of your chats.');
    }
    return { kind: 'person', id: scope.personId, name: services.people.require(scope.personId).name };
  }
  if (!isOwnWindowOrDevice(scope)) throw new OstrelError('forbidden', 'Only the person at the app points here.');
  return { kind: 'person', id: humanId, name: knownMemberName(services, services.pcs.person()) ?? 'Owner' };
}

function readTarget({ role, name, ref, ...others }: JsonObject): PointerTarget | undefined {
  const [unknown] = Object.keys(others);
  if (unknown) rejectParam(`target.${unknown}`, 'absent');
  const checked = (field: string, value: unknown, pattern: RegExp, expected: string) => {
    if (value === undefined || value === '') return {};
    if (typeof value !== 'string' || !pattern.test(value)) rejectParam(`target.${field}`, expected);
    return { [field]: value };
  };
  const target = {
    ...checked('role', role, /^[a-z]{1,40}$/i, 'an ARIA role'),
    ...checked('name', name, /^.{1,80}$/s, 'at most 80 characters'),
    ...checked('ref', ref, /^[a-z\d]{1,24}$/i, 'a ref like e12'),
  };
  return Object.keys(target).length > 0 ? target : undefined;
}
