import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { readFields } from '../../../common/fields/fields.ts';
import { asObject, asText } from '../../../common/json.ts';
import { browserMethods } from '../../../common/methods/browser.ts';
import type { ParamsOf } from '../../../common/methods/methods.ts';
import { sideMethods } from '../../../common/methods/side.ts';
import type { Services } from '../../services.ts';
import { browserHere, type SharedBrowserMethod } from './browser-here.ts';
import { openHere, readTab, type SharedSideMethod, sideHere } from './side-here.ts';
import { asViewer, type Use, viewerAt, withSmallPictures } from './viewer.ts';

const methods = { ...browserMethods, ...sideMethods };

type SharedMethod = SharedBrowserMethod | SharedSideMethod;

const here: { [Name in SharedMethod]: Use<Name> } = { ...browserHere, ...sideHere };

/** The browsers on this PC, for whoever on the company's other PCs may see them. */
export function registerViewPeers(services: Services): void {
  const { devices, pcs } = services;
  for (const name of Object.keys(here) as SharedMethod[]) registerPeer(services, name);
  devices.register('browser.list', () => services.browserView.list());
  devices.register('side.open', (params, pc) => {
    if (!pcs.isOwnPc(pc)) throw new OstrelError('forbidden', "Only the owner's own PCs see the browser of this PC.");
    const { url } = readFields(sideMethods['side.open'].fields, params);
    return openHere({ url }, services);
  });
}

function registerPeer<Name extends SharedMethod>(services: Services, name: Name): void {
  const answer = async (sent: unknown, pc: string, signal: AbortSignal) => {
    const { for: askedFor, via, ...params } = asObject(sent);
    const key = name in sideHere ? readTab(params.tab) : `agent:${asText(params.agentId)}`;
    const viewerNow = () => viewerAt(services, pc, { key, askedFor, via }, signal);
    viewerNow();
    if (params.window !== undefined) throwBadRequest('The window can only be shown on the PC.');
    const read = readFields(methods[name].fields, withSmallPictures(name, params)) as ParamsOf<Name>;
    return asViewer(viewerNow, (viewer) => here[name](read, viewer));
  };
  services.devices.register(name, answer);
}
