import { eachField } from '../../columns.ts';
import { isPlainObject, type JsonObject } from '../../json.ts';
import { meantWord } from '../../text/usual-words.ts';
import {
  type BlockWarning,
  type Card,
  type CompareOption,
  type Stat,
  type Step,
  stepStatuses,
  type TimelineItem,
  trends,
} from '../block.ts';
import {
  cellText,
  firstText,
  itemsOf,
  looseBoolean,
  objectList,
  scalarText,
  scalarTexts,
} from '../values/loose-values.ts';
import { type Draft, type Normalized, shownOf, unknownValue } from './normalizer.ts';

const maxCards = 12;

export function steps(block: Draft<'steps'>, source: JsonObject, warnings: BlockWarning[]): Normalized<'steps'> {
  const items = objectList(block.items ?? itemsOf(source), 'title').map((entry) => readStep(entry, warnings));
  return { items: items.filter(({ title }) => title) };
}

function readStep(entry: JsonObject, warnings: BlockWarning[]): Step {
  const written = scalarText(entry.status);
  const status = meantWord(written ?? '', stepStatuses);
  if (written && !status) {
    warnings.push(unknownValue(`"status" must be one of ${stepStatuses.join('|')}`, 'status', written));
  }
  return eachField({
    title: firstText(entry, ['title', 'label', 'name', 'text']) ?? '',
    text: 'title' in entry ? firstText(entry, ['text', 'detail', 'description']) : undefined,
    status: status ?? (entry.done === true ? 'done' : undefined),
  });
}

export function stats(block: Draft<'stats'>, source: JsonObject): Normalized<'stats'> {
  const items = objectList(block.items ?? itemsOf(source) ?? source.kpis, 'label').map(readStat);
  return { items: items.filter(({ label, value }) => label || value) };
}

function readStat(entry: JsonObject): Stat {
  const delta = firstText(entry, ['delta', 'change']);
  return eachField({
    label: firstText(entry, ['label', 'name', 'title']) ?? '',
    value: firstText(entry, ['value', 'v', 'amount']) ?? '',
    delta,
    trend: meantWord(scalarText(entry.trend) ?? '', trends) ?? trendOf(delta),
    hint: firstText(entry, ['hint', 'note']),
  });
}

function trendOf(delta: string | undefined): Stat['trend'] {
  if (delta === undefined) return undefined;
  if (delta.startsWith('-')) return 'down';
  return delta.startsWith('+') ? 'up' : 'flat';
}

export function timeline(block: Draft<'timeline'>, source: JsonObject): Normalized<'timeline'> {
  const items = objectList(block.items ?? itemsOf(source), 'title').map(readEvent);
  return { items: items.filter(({ title }) => title) };
}

function readEvent(entry: JsonObject): TimelineItem {
  return eachField({
    date: firstText(entry, ['date', 'when', 'time', 'at']) ?? '',
    title: firstText(entry, ['title', 'label', 'name', 'event']) ?? '',
    text: firstText(entry, ['text', 'detail', 'description']),
  });
}

export function compare(block: Draft<'compare'>, source: JsonObject): Normalized<'compare'> {
  const options = objectList(block.options ?? source.items, 'name').map(readOption);
  return { options: options.filter(({ name }) => name) };
}

function readOption(entry: JsonObject): CompareOption {
  const pros = scalarTexts(entry.pros);
  const cons = scalarTexts(entry.cons);
  return eachField({
    name: firstText(entry, ['name', 'title', 'label']) ?? '',
    pros: pros.length > 0 ? pros : undefined,
    cons: cons.length > 0 ? cons : undefined,
    facts: isPlainObject(entry.facts)
      ? Object.fromEntries(Object.entries(entry.facts).map(([name, fact]) => [name, cellText(fact)]))
      : undefined,
    pick: looseBoolean(entry.pick) || looseBoolean(entry.recommended) || undefined,
  });
}

export function cards(block: Draft<'cards'>, source: JsonObject, warnings: BlockWarning[]): Normalized<'cards'> {
  const items = objectList(block.items ?? source.cards ?? source.links, 'title').map(readCard);
  const titled = items.filter(({ title }) => title);
  return { items: shownOf(titled, { max: maxCards, what: 'cards' }, warnings) };
}

function readCard(entry: JsonObject): Card {
  return eachField({
    title: firstText(entry, ['title', 'name', 'label', 'url']) ?? '',
    text: firstText(entry, ['text', 'description', 'summary']),
    url: firstText(entry, ['url', 'href', 'link']),
    image: scalarText(entry.image),
    meta: scalarText(entry.meta),
  });
}
