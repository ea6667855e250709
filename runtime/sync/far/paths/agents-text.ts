import { attempt } from '../../../../common/attempt.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { connectorFileAt } from '../../../connectors/files/written-connectors.ts';
import type { Services } from '../../../services.ts';
import { GivenFile } from '../../../storage/given-file.ts';
import { keepValues } from '../../../tools/pipeline/keep-values.ts';

const maxBytes = 8 * mebibyte;

/** What an agent's `ot` writes into a file of this PC, whose text it could only read masked. */
export function agentsText(services: Services, path: string, text: string): string {
  const before = attempt(() => new GivenFile(services.paths, path).readNow(maxBytes).toString()) ?? '';
  const handlesWork = connectorFileAt(services.paths, path) !== undefined;
  return keepValues(services, before, text, path, { handlesWork }).text;
}
