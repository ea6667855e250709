import { keywordsOf } from '../../../common/text/keywords.ts';
import { stemWord } from '../../../common/text/search-text.ts';
import { firstSentence } from '../offer/more-tools-text.ts';
import type { ToolDefinition } from '../tool-definition.ts';

/** Each line begins with a word of the tools' names; the rest is what people and models say for it. */
const synonyms = [
  'shell command terminal bash powershell script program console',
  'exec run execute',
  'web internet online website url page site http google',
  'fetch download get url',
  'search find grep look locate',
  'read open view show cat',
  'write save create store edit change append',
  'delete remove erase rm',
  'list show ls overview',
  'files folder directory document disk pdf text',
  'chat message conversation room talk',
  'send post tell',
  'tasks todo quest job work ask',
  'add create new',
  'update change edit rename finish done',
  'remind reminder schedule timer later',
  'agents colleague team employee staff',
  'create hire new',
  'archive fire dismiss',
  'log history activity',
  'memory remember note',
  'secrets password credential key token login vault',
  'media image picture photo video audio',
  'calendar appointment event meeting',
].map((line) => line.split(' ').map(stemWord));

/** The tools that fit any of the words, the best first. A rare word counts more, and a name more than a description. */
export function rankTools(tools: readonly ToolDefinition[], query: string): ToolDefinition[] {
  const entries = tools.map((tool) => ({ tool, fields: fieldsOf(tool), score: query.includes(tool.name) ? 100 : 0 }));
  for (const word of stemsOf(query)) {
    const meanings = synonyms.flatMap(([meaning, ...others]) => (meaning && others.includes(word) ? meaning : []));
    const weights = entries.map(({ fields }) => weightOf(word, meanings, fields));
    const rarity = Math.log(1 + tools.length / (1 + weights.filter(Boolean).length));
    for (const [index, entry] of entries.entries()) entry.score += rarity * (weights[index] ?? 0);
  }
  return entries
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .map(({ tool }) => tool);
}

function fieldsOf({ name, description, inputSchema }: ToolDefinition) {
  return {
    name: stemsOf(name.replace(/[._-]/g, ' ')),
    purpose: stemsOf(firstSentence(description)),
    rest: stemsOf(`${description} ${Object.keys(inputSchema.properties ?? {}).join(' ')}`),
  };
}

function weightOf(word: string, meanings: string[], { name, purpose, rest }: ReturnType<typeof fieldsOf>): number {
  const isIn = (words: string[]) =>
    words.some((other) => other === word || (word.length > 3 && other.startsWith(word)));
  const inName = isIn(name) ? 4 : meanings.some((meaning) => name.includes(meaning)) ? 3 : 0;
  return inName + (isIn(purpose) ? 2 : isIn(rest) ? 1 : 0);
}

function stemsOf(text: string): string[] {
  return keywordsOf(text).map(stemWord);
}
