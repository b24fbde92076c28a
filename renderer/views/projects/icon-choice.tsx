/*
 * Offers the project icons as a labelled radio group whose options are drawn as buttons; the
 * choice is held by the caller, so a click shows only once the new icon is passed back in.
 */
import { Radio, RadioGroup, RadioProvider } from '@ariakit/react/radio';
import { useTexts } from '../../i18n/context.tsx';
import { PROJECT_ICONS, ProjectIcon } from '../../parts/project-icon.tsx';
import css from './settings.module.css';

interface IconChoiceProps {
  readonly icon: string;
  readonly onChange: (icon: string) => void;
}

export function IconChoice({ icon, onChange }: IconChoiceProps) {
  const { t } = useTexts();
  return (
    <div className={css.choice}>
      <span id="project-icon">{t('projects.settings.icon')}</span>
      <RadioProvider
        value={icon}
        setValue={(value) => {
          // The radio store's value can also be a number or null, and the caller takes nothing but
          // strings.
          if (typeof value === 'string') onChange(value);
        }}
      >
        <RadioGroup aria-labelledby="project-icon" className={css.icons}>
          {PROJECT_ICONS.map((name) => (
            <Radio
              key={name}
              value={name}
              className={css.icon}
              render={<button type="button" aria-label={t(`templates.icons.${name}`)} />}
            >
              <ProjectIcon project={{ icon: name, kind: 'shared' }} />
            </Radio>
          ))}
        </RadioGroup>
      </RadioProvider>
    </div>
  );
}
