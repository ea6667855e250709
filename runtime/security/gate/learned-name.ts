import { asText } from '../../../common/json.ts';
import { brief } from '../../../common/text/cut-text.ts';
import { usualPathArgs } from '../../tools/usual-path-args.ts';
import type { Entry, EntryCall } from '../../turns/ledger/read-entry.ts';

/** As coding agents' own tools call them. */
const pathArgs = [...usualPathArgs, 'file_path', 'notebook_path'];
/** How the summary of a call begins that shows what it names. */
const looking = /^(?:Browse|List|Load|Look (?:at|in)|Open|Read|Screenshot of|View|Watch) (?=.)/;
const searching = /^(?:Find|Search) (?=.)/;

/** The files that a call has read. A command may read others than where it runs. */
export function filesRead({ args }: EntryCall): string[] {
  if (args.command !== undefined) return [];
  return pathArgs.flatMap((name) => [args[name]].flat().map(asText)).filter((path) => path !== '');
}

/** What a call has shown, for a person who knows no tools: "the people of the organisation", "a message in Post". */
export function learnedName({ title, call }: Pick<Entry, 'title' | 'call'>): string {
  const { command, pattern, query } = call?.args ?? {};
  const wanted = [command].flat().map(asText).join(' ').trim();
  if (wanted) return `what the command "${brief(wanted, 60)}" showed`;
  const summary = title.replace(/^\S+:\s*/, '');
  const [, app, step = summary] = /^([^"]{1,60}): (.+)$/.exec(summary) ?? [];
  const place = app ? ` in ${app}` : '';
  if (looking.test(step)) return `${step.replace(looking, '')}${place}`;
  const sought = searching.test(step) ? step.replace(searching, '') : brief(asText(pattern ?? query), 60);
  if (sought) return `what it found (${sought}${place})`;
  return step ? `what came of "${step}"${place}` : 'what it has read on this PC';
}
