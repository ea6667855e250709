// What a step adds may be words or files in somebody's hands. It asks where they are not whom its turn is for, or get a file
// that is not theirs to read.
import { basename } from 'node:path';
import { isFileId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { listText, presentTexts } from '../../../common/text/present-texts.ts';
import { resolveRealPath } from '../../../machine/files/real-path.ts';
import { fileIdOfRef } from '../../media/blocks/agent-attachments.ts';
import { openToTurn } from '../../media/blocks/files-of-turn.ts';
import { agentsAway } from '../../models/home/agents-away.ts';
import type { Services } from '../../services.ts';
import { baseFolder } from '../../tools/files/workspace-paths.ts';
import { inNames } from '../../tools/pipeline/in-names.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { Need, ToolDefinition } from '../../tools/tool-definition.ts';
import type { ToolEffect } from '../../tools/tool-effect.ts';
import { isColleague } from '../../visibility/colleague-ids.ts';
import { colleagueView, namesOfColleagues } from '../../visibility/colleague-turn.ts';
import { othersIn, type Reach, strangersReached } from '../../visibility/whom-it-reaches.ts';
import { allTextIn } from './others-addresses.ts';
import { namesOfFiles, unaskedIn, unaskedText } from './unasked-files.ts';

const mostNamed = 3;

export function hearerNeeds(
  { reaches }: ToolDefinition,
  { args, effect }: { args: JsonObject; effect: ToolEffect },
  context: ToolContext,
): Need[] {
  const summary = inNames(context.services, undefined, args, effect.resource).text(effect.summary);
  const toldOf = (people: readonly string[], files?: readonly string[]) =>
    questionOf(context.services, { summary, people, files });
  const { services, runId } = context;
  const view = colleagueView(services, runId);
  if (!reaches) return view ? [{ capability: 'message' }] : [];
  if (reaches === 'nobody') return [];
  const reach = reaches(args, context);
  const strangers = strangersReached(services, runId, reach);
  const away = agentsAway(services, { agentId: context.agent.id, runId }, reach);
  if (away.length > 0) {
    const whom = listText(away.map(({ name }) => name));
    const about = `${summary}\nWhat is said here stays on models at home, and ${whom} may work on one elsewhere.`;
    return [{ capability: 'message', eachTime: true, wish: `hand this on to ${whom}`, about }];
  }
  // The owner may show anything to anybody: what goes outside follows their settings, as a letter does.
  if (!view) return strangers.length > 0 ? [{ capability: 'message', ...toldOf(strangers) }] : [];
  const files = filesIn(reach, context);
  const hands = strangers.length > 0 ? files : files.filter((file) => !isTheirs(file, reach, context));
  if (hands.length > 0) {
    const others = (reach.chats ?? []).flatMap((id) => othersIn(services, id));
    const told = toldOf(strangers.length > 0 ? strangers : [...new Set(others)], hands);
    return [{ capability: 'message', hands, eachTime: true, ...told }];
  }
  const hearers = [...(reach.people ?? []), ...(reach.chats ?? []).flatMap((id) => othersIn(services, id))];
  const members = [...new Set(hearers.filter(isColleague))];
  const unasked = members.length > 0 ? unaskedIn(services, runId, allTextIn(args)) : [];
  if (unasked.length > 0) {
    const about = `${summary}\n${unaskedText(view.names, unasked)}`;
    const wish = `tell ${namesOfColleagues(services, members)} what stands in ${namesOfFiles(unasked)}`;
    return [{ capability: 'message', eachTime: true, wish, about }];
  }
  const told = toldOf(strangers);
  return strangers.map((id) => ({
    capability: 'message',
    hearer: { id, name: namesOfColleagues(services, [id]) },
    ...told,
  }));
}

/** Who gets it now: somebody may join a chat while a question waits. */
export function hearersOf({ reaches }: ToolDefinition, args: JsonObject, context: ToolContext): string[] | undefined {
  if (typeof reaches !== 'function') return undefined;
  const { people = [], chats = [] } = reaches(args, context);
  return [...new Set([...people, ...chats.flatMap((id) => othersIn(context.services, id))])].sort();
}

function filesIn({ files = [] }: Reach, context: ToolContext): string[] {
  return files.map((ref) => {
    const id = fileIdOfRef(context.services.paths, ref);
    return isFileId(id) ? id : resolveRealPath(ref.trim(), baseFolder(context));
  });
}

function isTheirs(file: string, { chats = [] }: Reach, { services, runId }: ToolContext): boolean {
  return chats.every((chatId) => openToTurn(services, { runId, chatId })(file));
}

/** Who gets it and what, by name. */
function questionOf(
  services: Pick<Services, 'people' | 'files'>,
  { summary, people, files = [] }: { summary: string; people: readonly string[]; files?: readonly string[] },
): Pick<Need, 'wish' | 'about'> {
  const names = people.map((id) => namesOfColleagues(services, [id]));
  const fileNames = files.map((file) =>
    isFileId(file) ? (services.files.get(file)?.name ?? 'a file') : basename(file),
  );
  const isMany = names.length > mostNamed;
  const whom = isMany ? `${names.length} people` : listText(names);
  return {
    wish: files.length > 0 ? `show ${listText(fileNames)} to ${whom}` : `write to ${whom}`,
    about: presentTexts([summary, isMany && `Who gets it: ${listText(names)}.`]).join('\n'),
  };
}
