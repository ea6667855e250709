import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { Button } from '../../controls/button.tsx';
import { OpenOutsideButton } from '../browsers/website/open-outside-button.tsx';
import { PaneNote } from '../contents/pane-content.tsx';
import { placePage } from './place-page.ts';
import { SiteSignIn } from './site-sign-in.tsx';
import { tellBrowser, type WebsiteHere, websiteOf, windowBrowser } from './websites-here.ts';
import './window-website.css';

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
