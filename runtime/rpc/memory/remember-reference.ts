import { humanId } from '../../../common/ids.ts';
import { rememberMessage } from '../../memory/references.ts';
import type { Handler } from '../registrar.ts';

export const rememberReference: Handler<'references.remember'> = (params, { services }) =>
  rememberMessage(services, { ...params }, humanId);
