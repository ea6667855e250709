import {
  joinTexts,
  type Line,
  type MarkedText,
  markedText,
  marksAfterEdit,
  marksOf,
  textOfLines,
} from '../../../../common/text/joined-texts.ts';
import { textOfFile, textsIn } from '../../../prompts/agent-core/others-text.ts';
import { agentFiles } from '../../../storage/agent-folder.ts';
import { dataEntries } from '../../../storage/data-entries.ts';
import { isSkillPath } from './data-path.ts';

const { prompts, modes, agents, security } = dataEntries;

/**
 * What a person writes for agents to go by, on one page wherever they sit: there nobody would find a version that lay beside it. A
 * note is a thing of its own, and stays.
 */
export function joinOf(path: string): ((a: MarkedText, b: MarkedText) => MarkedText) | undefined {
  const [top = '', , file = ''] = path.split('/');
  if (!path.endsWith('.md') || path.includes('.rejected')) return undefined;
  if (top === agents && file === agentFiles.system) return joinInstructions;
  const isOwnText = top === agents && (file === agentFiles.human || file === agentFiles.skills);
  if (top === modes || isSkillPath(path) || isOwnText) return (a, b) => joinTexts(a, b, withEachFieldOnce);
  return top === prompts || top === security ? joinTexts : undefined;
}

/** What the owner told the agent alone stays out of what others are told, whichever PC it was written on. */
function joinInstructions(a: MarkedText, b: MarkedText): MarkedText {
  const [ours, theirs] = [partsOf(a), partsOf(b)];
  const own = joinTexts(ours.own, theirs.own);
  const others = textOfLines(joinTexts(ours.others, theirs.others)).trimEnd();
  const isKept = ours.isKept || theirs.isKept;
  const text = `${textOfFile({ own: textOfLines(own).trimEnd(), others, isKept })}\n`;
  // What others are told has its marks from the lines above.
  return { ...markedText(text, marksAfterEdit(marksOf(own), text, 'others', 0)), clash: own.clash };
}

function partsOf(file: MarkedText): { own: MarkedText; others: MarkedText; isKept?: boolean } {
  const { own: text, others, isKept } = textsIn(textOfLines(file));
  const own = markedText(text.trimEnd(), marksOf(file));
  return { own, others: markedText(others.trimEnd(), marksOf(own)), isKept };
}

/** At the head of a skill or mode stand its fields, of which the later change counts. */
function withEachFieldOnce(lines: readonly Line[]): readonly Line[] {
  const end = lines[0]?.text === '---' ? lines.findIndex(({ text }, at) => at > 0 && text === '---') : -1;
  const latest = new Map<string, Line>();
  const fieldOf = ({ text }: Line) => /^\s*[\w-]+:/.exec(text)?.[0];
  for (const line of lines.slice(0, Math.max(0, end))) {
    const [field, known] = [fieldOf(line) ?? '', latest.get(fieldOf(line) ?? '')];
    if (!known || line.at >= known.at) latest.set(field, line);
  }
  return lines.filter((line, at) => at >= end || !fieldOf(line) || latest.get(fieldOf(line) ?? '') === line);
}
