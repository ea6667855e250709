import { humanId } from '../../../common/ids.ts';
import { isPlainObject, type JsonObject } from '../../../common/json.ts';
import type { ChangeAuthor } from '../../../common/records/security-change.ts';
import { unknownAuthors } from '../../../common/records/security-change.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import type { Services } from '../../services.ts';
import { knownMemberName } from '../../visibility/member-names.ts';

let current: { author: ChangeAuthor; patch: JsonObject } | undefined;

export function changeAuthor(
  services: Pick<Services, 'settings' | 'agents' | 'people' | 'pcs'>,
  scope: CallerScope,
): ChangeAuthor {
  const { agents, pcs } = services;
  const called = (id: string) => knownMemberName(services, id) ?? 'The owner';
  if (scope.kind === 'device') return { kind: 'phone', id: scope.deviceId, name: `${called(humanId)}'s phone` };
  if (scope.kind === 'person') return { kind: 'colleague', id: scope.personId, name: 'A colleague' };
  if (scope.kind === 'external') return { kind: 'agent', id: scope.memberId, name: 'An external agent' };
  if (scope.agentId) return { kind: 'agent', id: scope.agentId, name: agents.get(scope.agentId)?.name ?? 'An agent' };
  if (scope.person) return { kind: 'person', name: called(pcs.person()) };
  return { kind: 'other', name: unknownAuthors.command };
}

/** `update` must be synchronous: the author holds only while it runs. */
export function withChangeAuthor<T>(author: ChangeAuthor, patch: JsonObject, update: () => T): T {
  const previous = current;
  current = { author, patch };
  try {
    return update();
  } finally {
    current = previous;
  }
}

/** An update can bring along an edit of the file; only the keys of the patch are the author's. */
export function authorOfKey(section: string, key: string): ChangeAuthor {
  const patched = current?.patch[section];
  const touched = patched === null || (isPlainObject(patched) && key in patched);
  return current && touched ? current.author : { kind: 'other', name: unknownAuthors.settingsFile };
}
