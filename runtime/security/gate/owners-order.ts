// What the owner themselves has ordered: what their own words name, nobody else has talked the agent into.
import { isOthersWords } from '../../../common/dictation/others-words.ts';
import { isHumanId } from '../../../common/ids.ts';
import { isWords, type Message } from '../../../common/records/message.ts';
import { oneLine } from '../../../common/text/cut-text.ts';
import { withoutEnd } from '../../../common/text/without-end.ts';
import { withWebScheme } from '../../../common/web-address.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';
import { registrableDomain } from '../../net/sites.ts';
import type { Services } from '../../services.ts';
import { ownTexts } from '../../tasks/work/own-texts.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { Addressee } from '../../tools/tool-effect.ts';
import { isByOwner } from '../../turns/input/answered-line.ts';
import { behindTask } from '../../visibility/behind-task.ts';
import { leaderOfWork } from '../../visibility/partner.ts';
import { isLinkOn, linksIn } from './known-links.ts';
import { namedPeople, orderAbout } from './named-people.ts';
import { warns } from './warning-words.ts';

const linesLookedAt = 50;
const quoted = /"[^"\n]{3,}"|“[^”\n]{3,}”|„[^“”\n]{3,}[“”]|«[^»\n]{3,}»|^>.*$/gm;

/** Both a file's name and that of a site: whoever writes it bare means the file. */
const fileName = /^[^/:]+\.(?:md|mov|py|sh|zip)$/i;

/** The owner's own words, and nothing that they only quoted, pasted or were given to read. Nobody else can make one. */
export class OwnersOrder {
  readonly #texts: readonly string[];

  private constructor(texts: readonly string[]) {
    this.#texts = texts;
  }

  /** Their lines in the chat, and the to-dos of theirs that the turn works on. */
  static of({
    services,
    conversationId,
    taskId,
    split,
  }: Pick<ToolContext, 'conversationId' | 'taskId' | 'split'> & {
    services: Pick<Services, 'db' | 'chats' | 'tasks'>;
  }): OwnersOrder {
    const chatId = conversationId ?? split?.parentConversationId;
    // Of two who lead the company, each orders what is done for them.
    const who = leaderOfWork(services, { conversationId: chatId, taskId: taskId ?? split?.parentTaskId });
    const all = chatId ? services.chats.messages(chatId, { limit: linesLookedAt }) : [];
    const lines = all.filter(({ authorId }) => authorId === who);
    const given: string[] = [];
    const seen = new Set<string>();
    for (let id = taskId ?? split?.parentTaskId; id && !seen.has(id); ) {
      seen.add(id);
      const task = services.tasks.repo.get(id);
      if (task && isHumanId(task.assignedBy ?? task.createdBy) && behindTask(task).length === 0)
        given.push(...ownTexts(task));
      id = task?.parentId;
    }
    return new OwnersOrder([...wordsIn(services, lines), ...given.map(withoutQuotes)]);
  }

  static inLines(services: Pick<Services, 'db'>, lines: readonly Message[]): OwnersOrder {
    return new OwnersOrder(wordsIn(services, lines));
  }

  namesSite(site: string): boolean {
    const domain = registrableDomain(site);
    return (
      domain !== undefined && this.#orders((text) => partsOf(text).some((part) => registrableDomain(part) === domain))
    );
  }

  /** The whole address of a page, or of a site alone. */
  namesLink(url: URL): boolean {
    const isIt = (part: string) => {
      // An address spells "müller.example" otherwise than a person does.
      const mayBe = (part.toLowerCase().includes(url.hostname) || /[^ -~]/.test(part)) && !fileName.test(part);
      const link = mayBe ? tryParseUrl(withWebScheme(part)) : undefined;
      return link !== undefined && isLinkOn(link.href, url);
    };
    return this.#orders((text) => linksIn(text).some((link) => isLinkOn(link.href, url)) || partsOf(text).some(isIt));
  }

  namesAddress(address: string): boolean {
    const isNamed = (text: string) => partsOf(text.toLowerCase()).includes(address.toLowerCase());
    return this.#orders(isNamed, (text) => orderAbout(address, text));
  }

  /** Such as an amount, or an address as `factsOf` finds it. */
  namesFact(fact: string, factsOf: (text: string) => string[]): boolean {
    return this.#orders((text) => factsOf(text.toLowerCase()).includes(fact));
  }

  /** The names in it that may mean them: "Eva", of "Eva Berg" and of "eva@home.example". */
  namesMeaning(person: Addressee): string[] {
    return this.#texts.flatMap(namedPeople).filter((word) => isCalled(person, word));
  }

  /** What is only asked about is not ordered, and what they have warned of stays so, whatever else they say of it. */
  #orders(isNamed: (text: string) => boolean, orderIn = (text: string) => text): boolean {
    const naming = this.#texts.filter(isNamed).map(orderIn);
    return naming.some(isPlain) && !naming.some(warns);
  }
}

export function isCalled({ address, name = '' }: Addressee, word: string): boolean {
  const called: string[] = `${name} ${address.replace(/@.*/, '')}`.toLowerCase().match(/[\p{L}\p{M}]{2,}/gu) ?? [];
  return called.includes(word);
}

/** Whether the line orders these very words: all that it has in quotes, or behind a colon. */
export function isDictated(services: Pick<Services, 'db'>, line: Message, text: string): boolean {
  const said = isByOwner(services, line) ? typedIn(line).trim() : '';
  const at = said.search(/[:"“„«]/);
  if (at < 1 || !isPlain(said.slice(0, at))) return false;
  const behind = said.slice(at).replace(/^:\s*/, '');
  const words = /^["“„«]([^"“”„«»]+)["”“»]\.?$/.exec(behind)?.[1] ?? behind;
  return oneLine(words) !== '' && oneLine(words) === oneLine(text);
}

function isPlain(text: string): boolean {
  return !/[?？؟]/.test(text) && !warns(text);
}

function wordsIn(services: Pick<Services, 'db'>, lines: readonly Message[]): string[] {
  // What the app notes of the owner's changes names what others wrote, such as a title.
  const own = lines.filter((line) => isWords(line) && isByOwner(services, line));
  return own.map((line) => withoutQuotes(typedIn(line)));
}

function typedIn({ body, meta }: Message): string {
  const pasted = meta.pasted?.filter(({ start, end }) => isOthersWords(body.slice(start, end))) ?? [];
  return pasted.reduceRight((text, { start, end }) => `${text.slice(0, start)} ${text.slice(end)}`, body);
}

function withoutQuotes(text: string): string {
  return text.replace(quoted, ' ');
}

function partsOf(words: string): string[] {
  return words.split(/[\s"'<>(),;]+/).map((part) => withoutEnd(part, /[.!?:]/));
}
