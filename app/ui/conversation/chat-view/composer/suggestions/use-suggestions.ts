import { useId, useState } from 'preact/hooks';
import { calledBy, nameAmongAlike } from '../../../../../../common/chats/mentions.ts';
import { isFoundIn } from '../../../../../../common/text/fold-text.ts';
import type { Chat } from '../../../../data/chats/chat-store.ts';
import { chatAgents } from '../addressees.ts';
import type { CaretQuery } from '../caret-query.ts';
import { caretQuery } from '../caret-query.ts';
import { availableCommands } from '../slash-commands.ts';

export interface Suggestion {
  /** Also what is put into the text. */
  word: string;
  label: string;
  hint: string;
  agentId?: string;
}

export type Suggestions = ReturnType<typeof useSuggestions>;

const maxMentions = 8;

/** The commands or names that fit what is typed at the caret, and the keys that choose among them. */
export function useSuggestions(chat: Chat, text: string, write: (text: string, caret: number) => void) {
  const id = useId();
  const [caret, setCaret] = useState<number>();
  const [highlight, setHighlight] = useState(0);
  const [dismissedText, setDismissedText] = useState<string>();
  const token = caret === undefined || dismissedText === text ? undefined : caretQuery(text, caret);
  const rows = token ? composerSuggestions(chat, token) : [];
  const active = Math.min(highlight, rows.length - 1);

  function pick(index: number): void {
    const head = `${text.slice(0, token?.start)}${rows[index]?.word} `;
    setHighlight(0);
    setCaret(head.length);
    write(head + text.slice(caret), head.length);
  }

  /** False for a key that is not the list's. */
  function takesKey({ key, shiftKey }: KeyboardEvent): boolean {
    if (rows.length === 0 || shiftKey) return false;
    if (key === 'ArrowDown') setHighlight((active + 1) % rows.length);
    else if (key === 'ArrowUp') setHighlight((active || rows.length) - 1);
    else if (key === 'Enter' || key === 'Tab') pick(active);
    else if (key === 'Escape') setDismissedText(text);
    else return false;
    return true;
  }

  function followCaret({ type, currentTarget }: Event & { currentTarget: HTMLTextAreaElement }): void {
    setCaret(type === 'blur' ? undefined : currentTarget.selectionStart);
    if (type !== 'input') return;
    setDismissedText(undefined);
    // Other letters, other rows.
    setHighlight(0);
  }

  return { id, rows, active, setHighlight, pick, takesKey, followCaret };
}

function composerSuggestions(chat: Chat, { kind, query }: CaretQuery): Suggestion[] {
  if (kind === 'slash')
    return availableCommands(chat)
      .filter(({ name }) => name.startsWith(query))
      .map(({ name, hint }) => ({ word: `/${name}`, label: `/${name}`, hint }));
  const agents = chatAgents(chat);
  return agents
    .filter((agent) => isFoundIn(query, ...calledBy(agent)))
    .slice(0, maxMentions)
    .map((agent) => {
      const { id, name, role } = agent;
      const hasNamesake = agents.some((other) => other !== agent && calledBy(other).includes(name));
      return { word: `@${hasNamesake ? nameAmongAlike(agent) : name}`, label: name, hint: role, agentId: id };
    });
}
