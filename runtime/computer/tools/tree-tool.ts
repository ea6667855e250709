import { is } from '../../../common/fields/is.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { textResult, withLine } from '../../tools/tool-result.ts';
import { computerActor } from '../computer-actor.ts';
import { chromeFrameNote } from '../elements/render-tree.ts';
import { sightOf } from '../sight/sight.ts';
import { knownWindow, listWindows } from './known-windows.ts';
import { screenTool } from './screen-tool.ts';

const wholeDepth = 12;
const mostFound = 100;

export const uiTreeTool = screenTool({
  name: 'computer.ui_tree',
  description:
    "Reads a window's UI elements with a ref each for computer.act, or searches them. Each with role, name, value, state, actions and centre point; a search shows long texts whole.",
  fields: {
    window: is.integer().maybe().about('Default the one in front.'),
    depth: is.integer(1, 40).maybe(),
    maxNodes: is.integer(20, 2000).maybe().about('Elements to read; a search finds up to 100 (default 20).'),
    name: is.text(200).maybe().about('Search: name contains.'),
    automationId: is.text(200).maybe().about('Search: the exact automation id.'),
    role: is.text(40).maybe().about('Search: control type, e.g. button.'),
  },
  does: 'reads',
  shows: 'inside',
  windows: ({ window }) => [window],
  // Another window tells nothing of the one that has the keyboard.
  findsPlace: ({ window }) => window === undefined,
  summary: (args) => (isSearch(args) ? 'Find something in a window' : 'Read what a window shows'),
  reversible: true,
  async run({ window, depth, maxNodes, ...wanted }, context) {
    const { services, signal, status } = context;
    const { computer } = services;
    const asking = { caller: computerActor(context), sight: sightOf(context), signal };
    status('reading the window');
    if (isSearch(wanted)) {
      const max = Math.min(mostFound, maxNodes ?? 20);
      const { text, count, truncated } = await computer.find({ window, ...wanted, max, ...asking });
      if (count === 0) return 'No matching element. Read the whole tree or check the window.';
      const more =
        count < mostFound
          ? 'maxNodes up to 100 finds more, a narrower name or role fewer'
          : 'a narrower name or role finds fewer';
      const cut = truncated ? ` (search stopped at ${count} – ${more})` : '';
      return `${countOf(count, 'match', 'matches')}${cut}:\n${text}`;
    }
    const tree = await computer.uiTree({ window, depth, maxNodes, ...asking });
    const { hwnd, title } = tree.window;
    if (!knownWindow(services, hwnd)) await listWindows(context);
    const cut = tree.truncated ? ' (truncated – raise maxNodes or search by name/role)' : '';
    const isWhole = !tree.truncated && (depth ?? wholeDepth) >= wholeDepth;
    const head = `Window ${hwnd} "${title}" · ${countOf(tree.count, 'element')}${cut}. Format: role "name" [ref] #automationId = value [state] (actions) @centre-x,centre-y`;
    const lines = [head, isWhole && chromeFrameNote(title, tree.text), tree.text].filter(Boolean);
    const structured = { window: hwnd, app: knownWindow(services, hwnd)?.process };
    return withLine({ ...textResult(lines.join('\n')), structured }, tree.shared);
  },
});

function isSearch({ name, automationId, role }: { name?: string; automationId?: string; role?: string }): boolean {
  return Boolean(name || automationId || role);
}
