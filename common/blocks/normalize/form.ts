import { eachField } from '../../columns.ts';
import { isPlainObject, type JsonObject } from '../../json.ts';
import { firstChars } from '../../text/cut-text.ts';
import { meantWord } from '../../text/usual-words.ts';
import { quoted } from '../../text/wording.ts';
import { type BlockWarning, type FormField, formFieldKinds } from '../block.ts';
import { blockIdSlug, firstText, looseBoolean, objectList, scalarText, scalarTexts } from '../values/loose-values.ts';
import type { Draft, Normalized } from './normalizer.ts';

const maxDomainChars = 300;

export function form(block: Draft<'form'>, source: JsonObject, warnings: BlockWarning[]): Normalized<'form'> {
  const fields = objectList(block.fields ?? source.inputs, 'label').map((entry) => readField(entry, warnings));
  const title = firstText(source, ['title', 'question']);
  return { ...block, title, fields: withOwnNames(fields.filter(({ label }) => label)) };
}

function readField(entry: JsonObject, warnings: BlockWarning[]): FormField {
  const label = firstText(entry, ['label', 'name', 'title']) ?? '';
  const kindWord = firstText(entry, ['kind', 'type'])?.toLowerCase() ?? '';
  const options = Array.isArray(entry.options) ? scalarTexts(entry.options.map(optionLabel)) : undefined;
  const known = meantWord(kindWord, formFieldKinds);
  // A text field would show none of its options.
  const kind = known ?? (options?.length ? 'select' : 'text');
  if (!known && kindWord && kind === 'select')
    warnings.push({
      text: `${quoted(label, 40)} is a select, which takes one option: no field is a ${quoted(kindWord, 40)}`,
    });
  const domain = kind === 'secret' ? firstText(entry, ['domain', 'site']) : undefined;
  return eachField({
    name: blockIdSlug(scalarText(entry.name) ?? label),
    label,
    kind,
    options,
    required: looseBoolean(entry.required) || undefined,
    value: kind === 'secret' ? undefined : (entry.value ?? entry.default ?? undefined),
    placeholder: scalarText(entry.placeholder),
    domain: domain && firstChars(domain, maxDomainChars),
  });
}

function optionLabel(option: unknown): unknown {
  return isPlainObject(option) ? firstText(option, ['label', 'value']) : option;
}

/** Answers are kept by field name, and labels can share a slug: all those without Latin letters do. */
function withOwnNames(fields: FormField[]): FormField[] {
  const written = new Set(fields.map(({ name }) => name));
  const lastNumbers = new Map<string, number>();
  return fields.map((field) => {
    let number = (lastNumbers.get(field.name) ?? 0) + 1;
    while (number > 1 && written.has(`${field.name}-${number}`)) number++;
    lastNumbers.set(field.name, number);
    return number === 1 ? field : { ...field, name: `${field.name}-${number}` };
  });
}
