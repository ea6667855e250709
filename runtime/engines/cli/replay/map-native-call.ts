import { dropUndefined } from '../../../../common/columns.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { type NativeAction, nativeCallReaders } from './native-call-readers.ts';

interface Call {
  name: string;
  args: JsonObject;
}

/** The session that is being rebuilt. */
export interface ReplayTarget {
  engine: 'claude' | 'codex';
  accountId?: string;
  model: string;
  /** The runtime's tools that the session is offered. */
  toolNames: readonly string[];
  /** Whether the session takes Codex's scripts. */
  custom?: boolean;
}

export type MappedCall = (Call & { as: 'hub' | 'native' | 'custom' }) | { as: 'note'; detail?: string };

/** What stands in a rebuilt session for a call of an engine's own tool. A model copies the calls it sees, so none may name a tool it lacks. */
export function mapNativeCall({ name, args }: Call, origin: string | undefined, target: ReplayTarget): MappedCall {
  const reader = nativeCallReaders.get(name);
  const isHome = (origin ?? reader?.engine) === target.engine;
  if (isHome && target.engine === 'claude' && reader) return { as: 'native', name, args };
  if (isHome && target.custom && name === 'exec' && typeof args.source === 'string')
    return { as: 'custom', name, args };
  const action = reader?.read(args);
  const hub = action && hubEquivalent(action, target.toolNames);
  if (hub) return { as: 'hub', ...hub };
  return { as: 'note', detail: action?.kind === 'edit' && action.path ? `It changed ${action.path}.` : undefined };
}

/** The call of the runtime's own tool that does the same. */
function hubEquivalent(action: NativeAction, offered: readonly string[]): Call | undefined {
  if ((action.kind !== 'read' && action.kind !== 'search') || (action.path?.length ?? 0) > 1024) return undefined;
  if (action.kind === 'search' && action.query.length > 200) return undefined;
  const { kind, ...args } = action;
  const name = `files.${kind}`;
  return offered.includes(name) ? { name, args: dropUndefined(args) } : undefined;
}
