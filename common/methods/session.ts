import { is } from '../fields/is.ts';
import type { JsonSchema } from '../fields/json-schema.ts';
import type { PersonRole } from '../records/person.ts';
import type { SessionInfo } from '../records/session-info.ts';
import { reading } from './method.ts';

export interface MethodInfo {
  name: string;
  params: JsonSchema;
  /** What an agent's call must pass. */
  agent: string;
  secure?: boolean;
  connector?: boolean;
  person?: PersonRole;
}

export const sessionMethods = {
  'rpc.methods': reading<{ methods: MethodInfo[] }>().takesOnly('Lists the methods with their parameters.', {
    match: is.text(100, { allowEmpty: true }).bounded().maybe(),
  }),
  'session.info': reading<SessionInfo>().takes('Who the caller is, and which methods are open to it.'),
};
