/*
 * Draws the small controls for choosing: a switch, a row of views, a check box and a slider.
 * Switch, Switcher and Slider keep no value of their own; they show the one they are given and
 * report a wish through onChange, so nothing moves until the parent passes the new value back.
 */
import { Radio, RadioGroup, RadioProvider } from '@ariakit/react/radio';
import type { ComponentProps, ReactNode } from 'react';
import css from './choices.module.css';

interface SwitchProps {
  readonly label: string;
  readonly on: boolean;
  /**
   * Leaves the switch reachable by keyboard, as it sets aria-disabled and not disabled.
   */
  readonly off?: boolean;
  readonly onChange: (on: boolean) => void;
}

/** Acts at once; there is nothing to save. */
export function Switch({ label, on, off, onChange }: SwitchProps) {
  return (
    <button
      type="button"
      role="switch"
      aria-checked={on}
      aria-label={label}
      aria-disabled={off || undefined}
      className={css.switch}
      onClick={() => {
        // aria-disabled does not stop clicks, so they are dropped here.
        if (!off) onChange(!on);
      }}
    />
  );
}

interface SwitcherProps<Value extends string> {
  readonly label: string;
  readonly value: Value;
  /**
   * The values must differ, since they serve as React keys and the first match is the one
   * reported.
   */
  readonly options: readonly { readonly value: Value; readonly label: string }[];
  readonly onChange: (value: Value) => void;
}

/** Two to five views of one thing. */
export function Switcher<Value extends string>({ label, value, options, onChange }: SwitcherProps<Value>) {
  return (
    <RadioProvider
      value={value}
      setValue={(next) => {
        // The radio group's value type is wider than Value; finding the option again gives the
        // exact type without a cast and drops a value that matches none.
        const chosen = options.find((option) => option.value === next);
        if (chosen) onChange(chosen.value);
      }}
    >
      <RadioGroup aria-label={label} className={css.switcher}>
        {options.map((option) => (
          <Radio
            key={option.value}
            value={option.value}
            className={css.option}
            render={<button type="button" />}
          >
            {option.label}
          </Radio>
        ))}
      </RadioGroup>
    </RadioProvider>
  );
}

/**
 * The input sits inside its label, so a click on the children toggles it without an id. Props come
 * after the type and could replace it.
 */
export function CheckBox({ children, ...props }: { readonly children: ReactNode } & ComponentProps<'input'>) {
  return (
    <label className={css.check}>
      <input type="checkbox" {...props} />
      {children}
    </label>
  );
}

interface SliderProps {
  readonly label: string;
  /** From 0 to 1. */
  readonly value: number;
  /**
   * Uses the native disabled, which also takes the slider out of the tab order, unlike off on
   * Switch.
   */
  readonly off?: boolean;
  /**
   * Called during a drag too, with a number in steps of 0.05, which makes 21 positions from 0 to
   * 1.
   */
  readonly onChange: (value: number) => void;
}

export function Slider({ label, value, off, onChange }: SliderProps) {
  return (
    <input
      type="range"
      min={0}
      max={1}
      step={0.05}
      aria-label={label}
      value={value}
      disabled={off}
      className={css.slider}
      onChange={(event) => onChange(event.currentTarget.valueAsNumber)}
    />
  );
}
