import { asText } from '../../../../common/json.ts';
import type { PathRead } from '../../../../common/records/path.ts';
import { confirmDialog } from '../../controls/layers/ask.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { errorDetails } from '../../foundation/link/rpc-error.ts';
import { pcText } from '../../foundation/pc-text.ts';
import type { PathPlace } from '../../pane/contents/path-place.ts';

/** Nothing when the path lies on another computer of the network and the person does not want to go there. */
export async function readPathWithConsent(place: PathPlace): Promise<PathRead | undefined> {
  try {
    return await rpc.call('files.readPath', place);
  } catch (error) {
    const host = asText(errorDetails(error).netHost);
    if (!host) throw error;
    const allowed = await confirmDialog({
      title: `Open files on ${host}?`,
      body: pcText(
        `${host} is another computer on the network. To open the file, this PC signs in to it. Tamsel asks once for each such computer.`,
      ),
      confirmLabel: 'Open',
      careful: true,
    });
    if (!allowed) return undefined;
    await rpc.call('files.allowHost', { host });
    return rpc.call('files.readPath', place);
  }
}
