import { useEffect, useRef, useState } from 'preact/hooks';
import { Button } from '../../controls/button.tsx';
import { EmptyState } from '../../controls/empty-state.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { Page } from '../../controls/layout/page.tsx';
import { storeLoaded } from '../../data/load/store-state.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isAllowed } from '../../foundation/link/session.ts';
import { navigate } from '../../foundation/routes/router.ts';
import { FrameHeader } from '../../frame/header/frame-header.tsx';
import { phoneBackButton } from '../phone-back-button.ts';
import { putPerson } from './change-person.ts';
import { newPersonOf, nobodyYet, PersonForm } from './person-form.tsx';

export function AddPersonView() {
  return (
    <>
      <FrameHeader lead={phoneBackButton()} title="Add person" />
      <Page narrow>
        {isAllowed('people.save') ? (
          <AddPersonForm />
        ) : (
          storeLoaded.value && <EmptyState>People are added on a device of the company’s CEO.</EmptyState>
        )}
      </Page>
    </>
  );
}

function AddPersonForm() {
  const [form, setForm] = useState(nobodyYet);
  const [saving, run] = useBusyAction();
  const element = useRef<HTMLFormElement>(null);
  const person = newPersonOf(form);
  // Outside a dialog, a browser follows `autofocus` only once in a page's life.
  useEffect(() => element.current?.querySelector('input')?.focus(), []);

  async function add(event: Event): Promise<void> {
    event.preventDefault();
    if (!person.name) return;
    const added = await run(() => rpc.call('people.save', person).then(putPerson), 'Could not add the person');
    if (added) navigate({ view: 'team', personId: added.id }, { replace: true });
  }

  return (
    <form ref={element} class="group" aria-label="Add person" onSubmit={add}>
      <PersonForm value={form} onChange={setForm} />
      <div>
        <Button large type="submit" variant="primary" busy={saving} disabled={!person.name}>
          Add
        </Button>
      </div>
    </form>
  );
}
