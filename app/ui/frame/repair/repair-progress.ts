import type { RepairState } from '../../../../common/records/repair-state.ts';
import { stillShutText } from './repair-texts.ts';

interface Note {
  text: string;
  error: boolean;
}

/** The last thing that the person did on the repair screen. */
export interface RepairAction {
  /** "retry", "workspace", "restore:<id of a copy, or path of a backup>", "newKey", "fresh", "export", "diagnostics", "download" or "versions". */
  kind: string;
  /** What the runtime said when it began. */
  state: RepairState;
  done: boolean;
  note?: Note;
}

/** These end the runtime. Until the next one tells its state, nothing else can be done. */
export function endsRuntime(kind: string): boolean {
  return ['retry', 'workspace', 'emptyWorkspace', 'newKey', 'fresh'].includes(kind) || kind.startsWith('restore:');
}

export function repairProgress(action: RepairAction | undefined, state: RepairState): { busy?: string; note?: Note } {
  if (!action) return {};
  if (action.state === state) return { busy: action.done ? undefined : action.kind, note: action.note };
  const isStillShut = action.kind === 'retry' && state.problem?.code === action.state.problem?.code;
  return isStillShut && state.problem ? { note: { text: stillShutText(state.problem), error: true } } : {};
}
