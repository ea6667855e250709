import type { ToolContext } from '../../tools/tool-context.ts';

/** For an agent that has put a page into this PC's side pane. Else it would say that the page is there to be seen. */
export function closedPaneNote({ services }: ToolContext): string {
  if (services.settings.get().preferences.workspaceOpen) return '';
  return 'The side pane is closed, so they do not see this yet: I say that they open it with "Side pane" at the top right.';
}
