/** Off in every thread. Without the last one, a turn tries an unreachable server for ever. */
export const disabledFeatures = [
  'computer_use',
  'browser_use',
  'browser_use_external',
  'in_app_browser',
  'multi_agent',
  'multi_agent_v2',
  'apps',
  'plugins',
  'remote_plugin',
  'hooks',
  'memories',
  'shell_snapshot',
  // A skill in the working folder could name a program to install.
  'skill_mcp_dependency_install',
  'unbounded_connection_retries',
];

/** The features that give the model tools of Codex's own. */
export const toolFeatures = [
  'shell_tool',
  'unified_exec',
  'view_image',
  'image_generation',
  'apps',
  'plugins',
  'skill_search',
  'tool_suggest',
  'goals',
  'sleep_tool',
  'hooks',
  'memories',
  'workspace_dependencies',
  'worktrees',
  'shell_snapshot',
  'mentions_v2',
  'remote_plugin',
  'realtime_conversation',
  'computer_use',
  'browser_use',
];

/** Commands run through the runtime's shell tool alone, where their output is masked. */
export const shellFeatures = ['shell_tool', 'unified_exec', 'shell_snapshot', 'shell_zsh_fork', 'js_repl'];

export function switchedOff(features: readonly string[]): Record<string, boolean> {
  return Object.fromEntries(features.map((name) => [name, false]));
}
