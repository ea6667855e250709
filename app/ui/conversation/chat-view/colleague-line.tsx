import { ownerEntryId } from '../../../../common/ids.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { classes } from '../../controls/classes.ts';
import { useOutdatedPartner } from '../../data/chats/outdated-partner.ts';
import { authorName, peopleById } from '../../data/organisation.ts';

/** In the chat with a colleague: who else can read it, and what they do, or why nothing reaches them. */
export function ColleagueLine({ id }: { id: string }) {
  const outdated = useOutdatedPartner(id, authorName(id));
  // Only colleagues know the owner by this id.
  const owner = id === ownerEntryId ? undefined : peopleById.value.get(ownerEntryId);
  const reader = owner && `${owner.name} can read this chat too`;
  const note = outdated ?? presentTexts([reader, peopleById.value.get(id)?.title]).join(' · ');
  return note ? (
    <p class={classes('ellipsis', outdated && 'away')} role={outdated ? 'status' : undefined} title={note}>
      {note}
    </p>
  ) : null;
}
