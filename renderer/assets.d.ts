/**
 * Gives types to imports that the bundler resolves: style sheets, class names, addresses of sounds
 * and workers, and eagerly globbed modules.
 */
declare module '*.css';

declare module '*.module.css' {
  const classes: Readonly<Record<string, string>>;
  export default classes;
}

declare module '*.aac' {
  const address: string;
  export default address;
}

declare module '*?worker&url' {
  const address: string;
  export default address;
}

interface ImportMeta {
  glob<Value>(
    pattern: string,
    options: { readonly eager: true; readonly query: string; readonly import: string },
  ): Readonly<Record<string, Value>>;
}
