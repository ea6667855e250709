import type { WindowCall } from './window-item.ts';

const shellTools = ['Bash', 'PowerShell', 'shell', 'exec_command', 'shell_command', 'write_stdin'];

/** A call of an engine's own shell or script runner. A rebuilt session does not replay these. */
export function isNativeShellCall({ name, managed }: Pick<WindowCall, 'name' | 'managed'>, engine?: string): boolean {
  return shellTools.includes(name) || (engine === 'codex' && !managed && (name === 'exec' || name === 'wait'));
}

export function omittedShellCallsNote(count: number): string {
  return `[Earlier native shell or script calls omitted: ${count}. Their results are not available in the rebuilt context.]`;
}
