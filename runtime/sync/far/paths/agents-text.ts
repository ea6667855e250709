import { statSync } from 'node:fs';
import { attempt } from '../../../../common/attempt.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { readFileSync } from '../../../../machine/files/open-file.ts';
import type { Services } from '../../../services.ts';
import { connectorFileAt } from '../../../storage/connectors/written-connectors.ts';
import { keepValues } from '../../../tools/pipeline/keep-values.ts';

const maxBytes = 8 * mebibyte;

/** What an agent's `ot` writes into a file of this PC, whose text it could only read masked. */
export function agentsText(services: Services, path: string, text: string): string {
  const isReadable = (attempt(() => statSync(path))?.size ?? Infinity) <= maxBytes;
  const before = isReadable ? (attempt(() => readFileSync(path, 'utf8')) ?? '') : '';
  const handlesWork = connectorFileAt(services.paths, path) !== undefined;
  return keepValues(services, before, text, path, { handlesWork }).text;
}
