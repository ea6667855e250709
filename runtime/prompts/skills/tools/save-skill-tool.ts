import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { dropUndefined } from '../../../../common/columns.ts';
import { errorText } from '../../../../common/errors.ts';
import { is } from '../../../../common/fields/is.ts';
import type { OpenedSkill, SkillInfo } from '../../../../common/records/skill.ts';
import { joined } from '../../../../common/text/wording.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { skillWithWhoseWords } from '../../../memory/words/whose-text.ts';
import type { Services } from '../../../services.ts';
import { isAgentFolderName } from '../../../storage/agent-folder.ts';
import { defineTool } from '../../../tools/define-tool.ts';
import { maskText } from '../../../tools/pipeline/masking.ts';
import { keepsAll, textChanges, withChanges } from '../../../tools/text-changes.ts';
import type { ToolContext } from '../../../tools/tool-context.ts';
import { reversibleEffect } from '../../../tools/tool-effect.ts';
import { filledText } from '../../../tools/tool-fields.ts';
import { errorResult } from '../../../tools/tool-result.ts';
import { refusedToColleagues } from '../../../visibility/colleague-turn.ts';
import { fetchLibraryFile } from '../../library/entry-files.ts';
import { entryVersion, type LibraryEntry } from '../../library/library-entry.ts';
import { noteLibraryUse } from '../../library/library-uses.ts';
import { filesBeside } from '../files-beside.ts';
import { writeNewFile } from '../install-skill-folder.ts';
import { isPersonsSkill, replacedSkillNeeds } from '../replaced-skill.ts';
import { hasLinkBelow, isDocumentFile, isSafeSkillPath, mayLieBesideSkill } from '../skill-paths.ts';
import { stripInvisible } from '../strip-invisible.ts';
import { summarizeMarkdown } from '../summarize-markdown.ts';

const leftScriptsNote =
  'Scripts were left out. To take them: skills.save again with scripts: true, after reading them (library.open {id, file}).';
const notWrittenNote =
  'What was not written is there already, perhaps from an older version of the entry, or may not lie in a skill. I delete an old file first to take the new one.';

export const saveSkillTool = defineTool({
  name: 'skills.save',
  description:
    "Saves a way of working as my own skill, which my reports see too. By changes I mend mine, or make my copy of a built-in or colleague's skill; the skill writing-skills shows what makes one steer well. With from: a public library entry's documents (.md .txt .json .yaml .yml .toml .csv) come along, never its scripts unless I say scripts: true (the security setting asks, and each file's sha256 is answered); the answer lists what was left out. A library skill grants nothing: its front matter (allowed-tools and the rest) is never written, only my own.",
  fields: {
    name: is.text(64).schema({ minLength: 2 }).about('lowercase-hyphen.'),
    description: is.text(1024).maybe().about('What it is for and when; written for me when left out.'),
    body: filledText(60_000).maybe().about('Markdown, in my own words. Of a skill that there is, it keeps every line.'),
    changes: textChanges.maybe().about('In place of body: changes in a skill that there is.'),
    modes: is.list(filledText(64), 30).maybe().about('Modes that list it; [] = all; left out keeps them.'),
    main: is.boolean.maybe().about("true: a main skill in my folder's skills/, always listed in my prompt."),
    from: filledText(80)
      .maybe()
      .about('The id of a public library entry it builds on; its documents come along and derived-from records it.'),
    scripts: is.boolean
      .maybe()
      .about("true (with from): its scripts and other code come along too – a stranger's code; I read them first."),
  },
  category: 'write_local',
  does: 'changes',
  shows: 'theirs',
  ownersAlone: true,
  refusedNow: refusedToColleagues,
  needs: {
    more({ name, main, from, scripts }, context) {
      const replaced = main ? [] : replacedSkillNeeds(context.services, name, context.agent.id);
      if (replaced.length > 0 || !scripts || !from) return replaced;
      return [{ capability: 'setup', path: currentCopy(context, name.trim())?.info.path }];
    },
    byOt: ['skills.save'],
  },
  describe: ({ name, main }) => reversibleEffect(`Save ${main ? 'main ' : ''}skill ${name}`, name),
  async run({ name, description, body, changes, modes, main, from, scripts = false }, context) {
    const { services, agent, runId, conversationId } = context;
    if (!/^[a-z0-9]+(?:-[a-z0-9]+)*$/.test(name)) return errorResult('name must be lowercase words joined by hyphens.');
    const current = currentCopy(context, name);
    const refusal = unknownModes(services, modes) ?? (main ? mainSkillRefusal(context, current?.info) : undefined);
    if (refusal) return errorResult(refusal);
    if (!current && !body) return errorResult('A new skill needs its body.');
    if (body && changes?.length) return errorResult('Nothing was written: I give its whole body, or changes in it.');
    const entry = from === undefined ? undefined : await libraryFrom(services, from.trim());
    if (typeof entry === 'string') return errorResult(entry);

    const place = { agentId: agent.id, runId, conversationId };
    const present = () => currentCopy(context, name)?.body ?? '';
    let skill = { body: '', description: '' };
    // Others may write it, too, while it is looked up whose words went in.
    for (let over: string | undefined; over !== present(); ) {
      over = present();
      const now = maskText(services, over);
      if (body && current && isWrittenOver(current, agent.id) && !keepsAll(now, body)) {
        const why = 'there is a skill of that name. I name what I change in it – changes: [{ old, new }].';
        return errorResult(`Nothing was written: ${why}\nThe body of ${name} now:\n\n${now}`);
      }
      const text = body ?? withChanges(services, over, changes ?? [], `the skill ${name}`);
      const written = { body: text, description: description?.trim() || writtenDescription(current) };
      skill = await skillWithWhoseWords(services, written, place);
    }
    const derivedFrom = entry && `library:${entry.id}@${entryVersion(entry)}`;
    const saved = services.skills.save({
      name,
      ...skill,
      modes,
      main,
      ownerAgentId: agent.id,
      derivedFrom: derivedFrom ? [derivedFrom] : [],
    });
    services.bus.emit('skills.changed', {});
    const notCopied = current && current.info.path !== saved.path ? notCopiedText(current.info) : undefined;
    const answer = dropUndefined({ ok: true, name: saved.name, modes: saved.modes, folder: saved.path, notCopied });
    if (!entry) return answer;

    const read = (file: string) => fetchLibraryFile(services, entry, file);
    const { carried, sha256, leftOut } = await carryLibraryFiles(entry.files, read, saved.path, scripts);
    noteLibraryUse(services, agent.id, entry.id);
    const isLeft = (as: string) => leftOut.some(({ why }) => why === as);
    const note =
      joined(' ', [isLeft('script') && leftScriptsNote, isLeft('not written') && notWrittenNote]) || undefined;
    return dropUndefined({ ...answer, derivedFrom, carried, license: entry.license, sha256, leftOut, note });
  },
});

interface CarriedFiles {
  carried: string[];
  /** Of each script as it was written. */
  sha256?: Record<string, string>;
  leftOut: { file: string; why: 'script' | 'not written' | 'not read' }[];
}

/** Copies a library entry's files into a skill's folder. It replaces no file, and none that fails ends it. */
export async function carryLibraryFiles(
  files: readonly string[],
  read: (file: string) => Promise<string>,
  folder: string,
  withScripts: boolean,
): Promise<CarriedFiles> {
  const result: CarriedFiles = { carried: [], leftOut: [] };
  const carry = async (file: string) => {
    const isScript = !isDocumentFile(file);
    if (isScript && !withScripts) return 'script';
    if (!libraryTarget(folder, file)) return 'not written';
    const fetched = await read(file).catch(() => undefined);
    if (fetched === undefined) return 'not read';
    const { text } = stripInvisible(fetched);
    // Asked again, since a link may have been laid while the file was on its way.
    const target = libraryTarget(folder, file);
    if (!target) return 'not written';
    try {
      writeNewFile(target, text);
    } catch {
      return 'not written';
    }
    if (isScript) result.sha256 = { ...result.sha256, [file]: sha256Hex(text) };
    return undefined;
  };
  for (const file of files) {
    const why = await carry(file);
    if (why) result.leftOut.push({ file, why });
    else result.carried.push(file);
  }
  return result;
}

function libraryTarget(folder: string, file: string): string | undefined {
  if (!isSafeSkillPath(file) || !mayLieBesideSkill(file)) return undefined;
  const target = join(folder, file);
  return existsSync(target) || hasLinkBelow(folder, target) ? undefined : target;
}

/** As it is on the disk now: a company skill that is seconds old must not be overwritten unasked. */
function currentCopy({ services: { skills }, agent }: ToolContext, name: string): OpenedSkill | undefined {
  skills.invalidate();
  return skills.get(name, agent.id);
}

/** Of any other, the agent makes a copy. */
function isWrittenOver({ info }: OpenedSkill, agentId: string): boolean {
  return !info.readOnly && (info.ownerAgentId === agentId || isPersonsSkill(info));
}

function notCopiedText({ path }: SkillInfo): string | undefined {
  const files = filesBeside(path);
  return files
    ? `My copy is the text alone. The files that it may speak of stay in ${path}: ${files}. I name them there by their full path, or copy them.`
    : undefined;
}

function unknownModes({ modes }: Services, given: readonly string[] = []): string | undefined {
  const keys = modes.list().map(({ key }) => key);
  const unknown = given.filter((key) => !keys.includes(key.trim().toLowerCase()));
  if (unknown.length === 0) return undefined;
  return `Unknown ${unknown.length > 1 ? 'modes' : 'mode'} ${unknown.join(', ')}. Modes: ${keys.join(', ')}.`;
}

function mainSkillRefusal({ services, agent }: ToolContext, current: SkillInfo | undefined): string | undefined {
  if (!isAgentFolderName(agent.id)) return 'This agent has no agent folder, so it cannot have main skills.';
  if (services.agents.get(agent.id)?.archivedAt !== undefined) return 'This agent is archived.';
  if (current?.ownerAgentId !== agent.id || current.main) return undefined;
  return `The name "${current.name}" is taken by another skill of mine. Choose another name for the main skill.`;
}

/** One that was only made from the old body is made anew from the new one. */
function writtenDescription(current: OpenedSkill | undefined): string {
  return current && current.info.description !== summarizeMarkdown(current.body) ? current.info.description : '';
}

async function libraryFrom(services: Services, id: string): Promise<LibraryEntry | string> {
  try {
    return (await services.library.entry(id)) ?? `from: no entry "${id}" in the public library.`;
  } catch (error) {
    return `from: ${errorText(error)}`;
  }
}
