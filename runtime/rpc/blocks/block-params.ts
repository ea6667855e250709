import type { JsonSchema } from '../../../common/fields/json-schema.ts';
import { type Params, readId, readNumber } from '../../../common/fields/params.ts';
import type { RpcRule } from '../../server/rpc/rpc-rule.ts';
import type { BlockRef } from '../../tasks/asks/block-todo.ts';
import { is, takes } from '../schema.ts';

const maxBlockIndex = 9999;

/** The rule of a method about one block of a line. */
export function blockRule(
  description: string,
  more: Record<string, JsonSchema> = {},
  required: string[] = [],
): RpcRule {
  const properties = { messageId: is.id, blockIndex: is.integer(), ...more };
  return { agent: 'open', params: takes(description, properties, ['messageId', 'blockIndex', ...required]) };
}

export function readBlockRef(params: Params): BlockRef {
  return {
    messageId: readId(params, 'messageId'),
    blockIndex: readNumber(params, 'blockIndex', { min: 0, max: maxBlockIndex }),
  };
}
