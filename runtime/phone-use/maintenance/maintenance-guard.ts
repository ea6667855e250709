import { throwUnavailable } from '../../../common/errors.ts';
import type { PhoneAppDriver } from '../app/phone-app-driver.ts';
import { modelKey } from '../model-key.ts';
import type { MaintenanceGuard } from './maintenance.ts';

const turnOn = 'Turn on Phone use in the Tamsel app on that phone. No command was sent.';

/** A person who turned phone use off in the app means the cable too. */
export function maintenanceGuard(app: PhoneAppDriver): MaintenanceGuard {
  return (serial, device) => {
    const phones = app.devices();
    const named = serial ? phones.find((phone) => phone.serial === serial) : phones[0];
    if (named) {
      throwUnavailable(
        named.state === 'device'
          ? 'Maintenance needs the ADB serial from phone.devices, not the Tamsel app’s device ID.'
          : `Phone use is off. ${turnOn}`,
      );
    }
    if (!device) return;
    const key = modelKey(device.model);
    // What the app itself says: a person may call their phone anything.
    const others = phones.map(({ serial: id, state }) => {
      return { key: modelKey(app.steps.phones.get(id)?.model), isOn: state === 'device' };
    });
    const isSame = (other: string) => key && other && (other.endsWith(key) || key.endsWith(other));
    if (others.some((other) => !other.isOn && isSame(other.key))) {
      throwUnavailable(`Phone use is off for a matching Tamsel app phone. ${turnOn}`);
    }
    if (others.length > 0 && (!key || others.some((other) => !other.key))) {
      throwUnavailable(
        'Could not match this ADB serial to any attached Tamsel app phone reliably. No command was sent.',
      );
    }
  };
}
