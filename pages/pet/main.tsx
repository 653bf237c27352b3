import { createRoot } from 'react-dom/client';
import { PetStage } from './PetStage';

createRoot(document.getElementById('pet-root') as HTMLElement).render(<PetStage />);
