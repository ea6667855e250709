import { dropUndefined, eachField } from '../../../common/columns.ts';
import { pairLink } from '../../../common/devices/pair-code.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { PairCode } from '../../../common/records/pairing.ts';
import { requireOneOwner } from '../../devices/pairing/read-decision.ts';
import type { Services } from '../../services.ts';
import type { Handler } from '../registrar.ts';

export const decide: Handler<'remote.decide'> = async (params, { extras, services, scope }) => {
  const { id, accept, name, user: given, personId, newPerson, replaces, plans, via } = params;
  requireOneOwner(given, personId, newPerson);
  const user = personId === undefined ? given : services.numbers.userOf(personId)?.n;
  if (personId !== undefined && user === undefined)
    throw new OstrelError('not_found', 'That person has no number here yet.');
  const by = 'deviceId' in scope && scope.deviceId ? services.numbers.deviceByRef(scope.deviceId)?.n : undefined;
  await extras.network.pairing.decide(id, accept, eachField({ name, user, newPerson, replaces, plans, via, by }));
  return { ok: true };
};

/** Without a page of the maker's, a phone's browser joins at this company's own pages, where it can reach them. */
async function ownPairingPage({ pwa }: Services): Promise<string | undefined> {
  return (await pwa.urls()).find((url) => !url.startsWith('http://localhost:'));
}

export const pairCodes: Handler<'remote.qr'> = async (_, { extras, services }) => {
  const { island, pairing } = extras.network;
  const { place } = pairing.target;
  await island.keys.ready();
  const { companyId, myId } = island.ids();
  // It takes long to load, and each start would wait for it.
  const { toDataURL } = await import('qrcode');
  const address = services.outside.addresses.pairingPage ?? (await ownPairingPage(services)) ?? '';
  const picture = async (code: string | undefined): Promise<PairCode | undefined> => {
    if (!code) return undefined;
    const url = pairLink(address, dropUndefined({ code, place }));
    return { code, url, qrDataUrl: await toDataURL(url, { width: 320, margin: 4, errorCorrectionLevel: 'M' }) };
  };
  const [company, mine] = await Promise.all([picture(companyId), picture(myId)]);
  return dropUndefined({ companyId: company, myId: mine });
};
