import { OstrelError } from '../../../common/errors.ts';
import { type Device, isLinkablePhone } from '../../../common/records/device.ts';
import type { Services } from '../../services.ts';
import type { CompanyIsland } from '../company/company-island.ts';
import { companyName } from '../company/company-name.ts';
import { buildCompanyAnswer, type CompanyAnswer } from '../pairing/company-answer.ts';
import { type AttachPhone, PhoneHub } from './phone-hub.ts';
import { PhoneLinks } from './phone-links.ts';
import { phoneScope } from './phone-scope.ts';

/** The company's phones whose app links with this PC. */
export class Phones {
  readonly links: PhoneLinks;
  readonly #hub: PhoneHub;
  #stops: (() => void)[] = [];

  constructor(
    private readonly services: Services,
    private readonly island: CompanyIsland,
    attach: AttachPhone,
  ) {
    this.#hub = new PhoneHub({
      services,
      attach,
      scopeOf: (deviceId) => phoneScope(services, deviceId),
      onChange: (deviceId, online) => {
        const { clients } = services.devices;
        if (online) clients.came(deviceId, this);
        else clients.went(deviceId, this, services.clock.now());
      },
    });
    this.links = new PhoneLinks({
      services,
      hub: this.#hub,
      admit: (rows, publicKey, deviceId) => island.admit(rows, { publicKey, deviceId, kind: 'phone' }),
      enrol: (deviceId) => this.#enrolment(deviceId),
    });
  }

  known(): Device[] {
    return this.services.pcs.store.list({ kinds: ['phone'], whose: 'everybody' }).filter(isLinkablePhone);
  }

  start(): void {
    const { bus, devices: mesh } = this.services;
    const prune = () => this.links.prune();
    // A phone's rights may end in any of these.
    this.#stops = [
      bus.on('device.upserted', prune),
      bus.on('numbers.changed', prune),
      bus.on('person.upserted', prune),
      bus.on('person.removed', prune),
    ];
    mesh.hooks.phones = this.#hub;
  }

  stop(): void {
    for (const stop of this.#stops.splice(0)) stop();
    this.links.close();
    this.#hub.close();
    this.services.devices.hooks.phones = undefined;
  }

  #enrolment(deviceId: string): CompanyAnswer {
    const { publicKey } = this.services.pcs.store.get(deviceId) ?? {};
    if (!publicKey) throw new OstrelError('not_found', 'This phone is not in the devices list here.');
    return buildCompanyAnswer(this.services, this.island, { publicKey, companyName: companyName(this.services) });
  }
}
