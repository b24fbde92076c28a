import css from './spinner.module.css';

/** Says nothing by itself: whoever shows it names what is going on. */
export function Spinner() {
  return <span className={css.spinner} aria-hidden="true" />;
}
