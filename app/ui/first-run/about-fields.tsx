import { maxCompanyName, maxOwnName } from '../../../common/written-limits.ts';
import { Field } from '../controls/fields/field.tsx';
import { TextField } from '../controls/fields/text-field.tsx';
import { Select } from '../controls/select/select.tsx';
import type { AboutEntries } from './about-entries.ts';
import { languageOptions } from './about-entries.ts';

export function AboutFields({
  entries,
  onChange,
}: {
  entries: AboutEntries;
  onChange(change: Partial<AboutEntries>): void;
}) {
  return (
    <div class="pair">
      <TextField
        label="Your name"
        autocomplete="name"
        maxChars={maxOwnName}
        value={entries.name}
        onChange={(name) => onChange({ name })}
      />
      <TextField
        label="Company"
        required
        placeholder="e.g. Studio North"
        maxChars={maxCompanyName}
        hint="Your agents use this name to know who they work for."
        value={entries.company}
        onChange={(company) => onChange({ company })}
      />
      <Field
        label="Language"
        hint={entries.language === 'en' ? undefined : 'Your agents write in it. The app itself is in English.'}
      >
        {({ id }) => (
          <Select
            id={id}
            label="Language"
            value={entries.language}
            options={languageOptions}
            onChange={(language) => onChange({ language })}
          />
        )}
      </Field>
    </div>
  );
}
