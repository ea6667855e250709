import { isFileId } from '../../ids.ts';
import { isGiven, isPlainObject, type JsonObject } from '../../json.ts';
import { meantWord, spelled } from '../../text/usual-words.ts';
import type { BlockWarning } from '../block.ts';
import type { CatalogEntry, PropSpec } from '../catalog/catalog-entry.ts';
import { asList, looseBoolean, scalarText, scalarTexts } from '../values/loose-values.ts';
import { readNumber } from '../values/numbers.ts';
import { unknownValue } from './normalizer.ts';

/** Written in place of leaving a property out. */
const noneWord = /^(?:no|none|never|once|off|false)?$/;

/** The catalog properties that the source holds, each in its declared form. What does not fit becomes a warning. */
export function coerceProps(entry: CatalogEntry, source: JsonObject, warnings: BlockWarning[]): JsonObject {
  const props: JsonObject = {};
  for (const [name, prop] of Object.entries(entry.props)) {
    const written = source[name];
    if (!isGiven(written) || (prop.values && isNone(written))) continue;
    const value = name === 'fileId' ? fileIdOf(written) : coercePropValue(written, prop);
    if (value === undefined) {
      warnings.push(unknownValue(`dropped invalid "${name}"`, prop.values ? prop.called : false, written));
    } else if (prop.values && typeof value === 'string') {
      const word = meantWord(value, prop.values);
      if (word) props[name] = word;
      else warnings.push(unknownValue(`"${name}" must be one of ${prop.values.join('|')}`, prop.called, value));
    } else {
      props[name] = value;
    }
  }
  return props;
}

function isNone(written: unknown): boolean {
  return written === false || (typeof written === 'string' && noneWord.test(spelled(written)));
}

function coercePropValue(value: unknown, prop: PropSpec): unknown {
  switch (prop.type) {
    case 'string':
      return stringOf(value);
    case 'number': {
      const number = readNumber(value);
      return typeof number === 'number' ? number : undefined;
    }
    case 'boolean':
      return looseBoolean(value);
    case 'string[]': {
      const texts = scalarTexts(
        asList(value).map((it) => (isPlainObject(it) ? (it.text ?? it.label ?? it.title) : it)),
      );
      return texts.length > 0 ? texts : undefined;
    }
    case 'object':
      return isPlainObject(value) || typeof value === 'string' || typeof value === 'number' ? value : undefined;
    case 'object[]':
      return asList(value).filter((entry) => entry !== null);
    case 'any':
      return value;
  }
}

function stringOf(value: unknown): string | undefined {
  if (isPlainObject(value)) return typeof value.text === 'string' ? scalarText(value.text) : undefined;
  return scalarTexts(value).join('\n') || undefined;
}

function fileIdOf(value: unknown): string | undefined {
  const id = stringOf(value)?.toLowerCase();
  return isFileId(id) ? id : undefined;
}
