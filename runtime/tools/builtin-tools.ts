import type { ToolDefinition } from './tool-definition.ts';

/** The built-in tools, group by group, in the order in which agents are shown them. A comment holds a group's place. */
export function builtinToolGroups(): ToolDefinition[] {
  return [
    // chat
    // tasks
    // memory
    // agents, hiring, agent log
    // skills
    // files and shell, web
    // feedback
    // media
    // secrets
    // spaces, app state
    // models
    // blocks help
    // modes
    // decisions
    // split merge
    // knowledge
    // chat notes
    // calendar
    // people
    // browser show
    // accounts
    // companion
    // tool surface
    // splits
    // vectors
    // context
    // spend
    // library
    // install
    // calls
    // connected apps
  ];
}
