import './window-website.css';
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import type { WebTabRecord } from '../../../../common/desktop/web-tab-record.ts';
import { Button } from '../../controls/button.tsx';
import { Centered } from '../../controls/empty-state.tsx';
import { TextField } from '../../controls/fields/text-field.tsx';
import { DialogActions } from '../../controls/layers/dialog-actions.tsx';
import { editableFields } from '../../controls/listen.ts';
import { SecretField } from '../../secrets/secret-input.tsx';
import { OpenOutsideButton } from '../browsers/website/open-outside-button.tsx';
import { PaneNote } from '../contents/pane-content.tsx';
import { placePage } from './place-page.ts';
import { tellBrowser, type WebsiteHere, websiteOf, windowBrowser } from './websites-here.ts';

/** The place of a website's own window, which the desktop lays over it. */
export function WindowWebsite({ tab }: { tab: WebsiteHere }) {
  const slot = useRef<HTMLDivElement>(null);
  const image = useRef<HTMLImageElement>(null);
  const [picture, setPicture] = useState<string>();
  const page = websiteOf(tab);
  const id = tab.tab;
  const isMissing = page?.error !== undefined || page?.signIn !== undefined;

  useLayoutEffect(() => {
    if (!slot.current || !windowBrowser || isMissing) return undefined;
    return placePage(slot.current, id, windowBrowser, async (taken) => {
      setPicture(taken);
      // Drawn, and not only decoded.
      for (let frames = 0; frames < 2; frames++) await new Promise(requestAnimationFrame);
      await image.current?.decode().catch(() => {});
    });
  }, [id, isMissing]);

  return (
    <section class="window-website" aria-label="Website">
      {page?.signIn ? (
        <SiteSignIn key={`${page.signIn.site} ${page.signIn.realm}`} id={id} question={page.signIn} />
      ) : page?.error === undefined ? (
        <div class="place" ref={slot}>
          {picture && <img ref={image} src={picture} alt="" />}
        </div>
      ) : (
        <PaneNote icon="globe" text={page.error}>
          <Button onClick={() => tellBrowser({ action: 'reload', id })}>Reload</Button>
          {page.url && <OpenOutsideButton url={page.url} />}
        </PaneNote>
      )}
    </section>
  );
}

interface SiteSignInProps {
  id: string;
  question: NonNullable<WebTabRecord['signIn']>;
}

/** Stands in the place of a website whose server wants a name and a password first. They go there, and are kept nowhere. */
function SiteSignIn({ id, question: { site, realm, isSecure, again } }: SiteSignInProps) {
  const [username, setUsername] = useState('');
  const [password, setPassword] = useState('');
  const form = useRef<HTMLFormElement>(null);
  useEffect(() => {
    // The site may ask while the person writes elsewhere.
    if (!document.activeElement?.matches(editableFields)) form.current?.querySelector('input')?.focus();
  }, [again]);
  const answer = (login?: { username: string; password: string }) => void tellBrowser({ action: 'sign-in', id, login });

  function submit(event: Event): void {
    event.preventDefault();
    answer({ username, password });
  }

  return (
    <Centered>
      <form ref={form} class="stack site-sign-in" aria-label={`Sign in to ${site}`} onSubmit={submit}>
        <b>Sign in to {site}</b>
        {realm && <p>The site calls this “{realm}”.</p>}
        {!isSecure && <p>The connection is not encrypted: others in the network could read what you type.</p>}
        <TextField label="Name" value={username} onChange={setUsername} />
        <SecretField label="Password" value={password} onChange={setPassword} />
        <DialogActions message={again ? 'The name or the password was wrong.' : ''} tone="error">
          <Button onClick={() => answer()}>Cancel</Button>
          <Button variant="primary" type="submit">
            Sign in
          </Button>
        </DialogActions>
      </form>
    </Centered>
  );
}
