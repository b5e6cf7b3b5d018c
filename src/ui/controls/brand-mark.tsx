/** The program's sign. */

export const BrandMark = () => (
  <svg className="brand__mark" viewBox="0 0 18 22" aria-hidden="true">
    <path
      fill="var(--bar-accent)"
      d="M9 0a9 9 0 0 1 9 9c0 5.6-5.2 9.7-9 13C5.2 18.7 0 14.6 0 9a9 9 0 0 1 9-9z"
    />
    <path
      fill="none"
      stroke="var(--bar)"
      strokeWidth="2"
      strokeLinecap="round"
      strokeLinejoin="round"
      d="M4.8 12V6.5L9 10.3l4.2-3.8V12"
    />
  </svg>
);
