import { throwBadRequest } from '../../../common/errors.ts';
import { readFields } from '../../../common/fields/fields.ts';
import { asObject, asText } from '../../../common/json.ts';
import { browserMethods } from '../../../common/methods/browser.ts';
import type { ParamsOf } from '../../../common/methods/methods.ts';
import type { Services } from '../../services.ts';
import { browserHere, type SharedBrowserMethod } from './browser-here.ts';
import { viewerAt, withSmallPictures } from './viewer.ts';

/** The agents' browsers on this PC, for whoever on the company's other PCs may see them. */
export function registerBrowserPeers(services: Services): void {
  for (const name of Object.keys(browserHere) as SharedBrowserMethod[]) registerBrowserPeer(services, name);
}

function registerBrowserPeer<Name extends SharedBrowserMethod>(services: Services, name: Name): void {
  const { devices, paneShares } = services;
  const answer = async (sent: unknown, pc: string, signal: AbortSignal) => {
    const { for: askedFor, via, ...params } = asObject(sent);
    const personAsking = () => paneShares.requireShared(pc, `agent:${asText(params.agentId)}`, askedFor);
    const viewer = viewerAt(services, pc, { person: personAsking(), via }, signal);
    if (params.window !== undefined) throwBadRequest('The window can only be shown on the PC.');
    const read = readFields(browserMethods[name].fields, withSmallPictures(name, params)) as ParamsOf<Name>;
    const result = await browserHere[name](read, viewer);
    // It may have been taken back while they waited for a picture.
    personAsking();
    return result;
  };
  devices.register(name, answer, ['ceo', 'employer', 'employee']);
}
