import type { ComponentProps } from 'react';
import { Switcher } from './choices.tsx';
import { Select } from './menu.tsx';
import css from './scopes.module.css';

/** What a view shows of its list, beside the title; in a narrower window a menu, which leaves the title its room. */
export function Scopes<Value extends string>(props: ComponentProps<typeof Switcher<Value>>) {
  return (
    <>
      <div className={css.switcher}>
        <Switcher {...props} />
      </div>
      <div className={css.menu}>
        <Select {...props} look="quiet" />
      </div>
    </>
  );
}
